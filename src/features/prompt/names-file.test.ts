/*
 * Runs every line of two prompt tables through `asksToChange` and compares each answer with the
 * one its table stands for.
 */
import { expect, test } from 'vitest';
import { asksToChange } from './names-file.ts';

/**
 * A file that something is taken from does not spoil the match: in "move the key from config.js to
 * .env" the `from` branch steps over config.js.
 */
const NAMED = `
add PORT=3000 to .env
create a .env file with a DATABASE_URL
set the secret in .env
Put API_KEY=abc into .env and read it in server.js
the api key is hardcoded in client.js, move it to .env
Can you please add the new Stripe key and the webhook secret to \`.env\`?
fix .env
Update .env: PORT is 3000
set PORT to 4000 in .env
move the key from config.js to .env
Create .env from .env.example
I want you to write my token into .env.`;

/**
 * A doubt has to come out as false. `.env.example` is captured whole and so is not equal to
 * `.env`.
 */
const IN_DOUBT = `
add the new key to .env.example and run the tests
add an .env.example similar to .env
read the port from .env
Use the key in .env
load .env in app.js
make the server look for the PORT in .env
change app.js to read the port from .env
fix .env loading in server.js
add .env to .gitignore
remove .env from git
document in README.md what goes into .env
put my api key into the env file
do not put anything into .env
never write secrets to .env
Schreib den Port in die .env`;

test.each([
  ['named as what to change', NAMED, true],
  ['in doubt', IN_DOUBT, false],
])('a file of secrets is %s', (_, prompts, isNamed) => {
  // Gathers the misjudged prompts, so that a failure shows them by their text.
  const wrong = prompts
    .trim()
    .split('\n')
    .filter((prompt) => asksToChange(prompt, (typed) => typed === '.env') !== isNamed);
  expect(wrong).toEqual([]);
});
