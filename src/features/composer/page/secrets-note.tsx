/**
 * What people write goes to the agent as it stands: "the password is …" is meant so. Whoever pastes a log may not know what is in
 * it, and is told before they send it.
 */
import { useEffect, useState } from 'preact/hooks';
import { hideSecrets, holdsSecret } from '../../secrets/texts.ts';
import { promptText, rewritePrompt } from './composer.ts';
import { foreignIn, noteForeign } from './pasted.ts';

/** In ms: a long prompt is not read again at each key. */
const QUIET = 200;

function hide(text: string): string {
  for (const place of foreignIn(text)) noteForeign(hideSecrets(text.slice(...place)));
  return hideSecrets(text);
}

export function SecretsNote() {
  const text = promptText.value;
  const [holds, setHolds] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setHolds(holdsSecret(text)), QUIET);
    return () => clearTimeout(timer);
  }, [text]);
  if (!holds || !text) return null;
  return (
    <p class="composer-secrets" role="status">
      This holds a password or key.{' '}
      <button type="button" class="composer-hide" onClick={() => rewritePrompt(hide)}>
        Hide it from the agent
      </button>
    </p>
  );
}
