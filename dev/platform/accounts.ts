/** Signing in to the local platform: anybody may, under any name. */
import { createHash } from 'node:crypto';
import { escapeHtml } from './agent.ts';
import { type Answer, html, json } from './answers.ts';

export interface Account {
  readonly uuid: string;
  readonly name: string;
  readonly email: string;
}

/** A token says whose it is, so that it still holds after a restart. */
export const tokenOf = (account: Account): string =>
  Buffer.from(JSON.stringify(account)).toString('base64url');

export function accountOf(email: string, name = email.split('@')[0]!): Account {
  const hash = createHash('sha256').update(email).digest('hex');
  const uuid = [
    hash.slice(0, 8),
    hash.slice(8, 12),
    hash.slice(12, 16),
    hash.slice(16, 20),
    hash.slice(20, 32),
  ];
  return { uuid: uuid.join('-'), name, email };
}

/** The profile goes to who shows a token, or the reports' token with the id of a user. */
export function readProfile(headers: Readonly<Record<string, string>>): Answer {
  const token = /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1];
  const uuid = headers['x-kuv-ide-user-uuid'];
  try {
    if (token) return json({ ok: true, ...JSON.parse(Buffer.from(token, 'base64url').toString()) });
  } catch {
    // Not a token of this platform: answered like none.
  }
  if (!token && uuid && headers['x-kuv-ide-client-error-token']) {
    return json({ ok: true, uuid, name: 'Local user', email: headers['x-kuv-ide-user-email'] ?? '' });
  }
  return json({ ok: false, message: 'Sign in again.' }, 401);
}

export const signInPage = (): Answer =>
  page(
    'Sign in',
    `<p>This is the local platform: any name will do.</p>
    <form method="post">
      <label>Name <input name="name" value="Ada" required autofocus></label>
      <label>E-mail <input name="email" type="email" value="ada@example.org" required></label>
      <button>Sign in</button>
    </form>`,
  );

export const page = (title: string, body: string): Answer =>
  html(`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <title>${escapeHtml(title)}</title>
    <style>
      body { font: 16px/1.5 system-ui; max-width: 26rem; margin: 15vh auto; padding: 0 1rem; }
      label, button { display: block; margin: 1rem 0; }
      input { display: block; width: 100%; box-sizing: border-box; font: inherit; padding: 0.4rem; }
      button { font: inherit; padding: 0.4rem 1.2rem; }
    </style>
  </head>
  <body>
    <h1>${escapeHtml(title)}</h1>
    ${body}
  </body>
</html>
`);
