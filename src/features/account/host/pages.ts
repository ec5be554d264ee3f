/** The pages that the person's browser shows when a sign-in comes back to the application. */
import { randomBytes } from 'node:crypto';
import { DISPLAY_NAME } from '../../messages/messages.ts';

/**
 * The two fields belong together: the policy names the nonce that stands in this very `html`. Sent
 * with the policy of another page, the style and the script would be blocked.
 */
export interface BrowserPage {
  readonly html: string;
  /** Content-Security-Policy: nothing runs or loads but what stands in the page. */
  readonly policy: string;
}

/** Goes back to the application by itself, with the token in a link. */
export function successPage(token: string): BrowserPage {
  // Encoded twice, for two readers: first as a value in the link's query, then as text in an HTML
  // attribute. A token `a+b'c` becomes `a%2Bb'c` and then `a%2Bb&#39;c`; the browser undoes the
  // second step before the script reads the link.
  const link = escapeHtml(`kuv-ide://auth?token=${encodeURIComponent(token)}`);
  return page({
    title: `Signed in — ${DISPLAY_NAME}`,
    body: `
      <h1>Signed in successfully</h1>
      <p>You can return to <b>${DISPLAY_NAME}</b> now. This page will try to open the app automatically, and then you can close this tab.</p>
      <p class="actions">
        <a id="open" href="${link}">Open ${DISPLAY_NAME}</a>
        <button id="copy">Copy return link</button>
        <button id="close">Close tab</button>
      </p>
      <p class="state"><span id="chip" role="status">Returning to IDE…</span> <span id="count">Auto-close in 8s</span></p>`,
    script: SUCCESS_SCRIPT,
  });
}

/**
 * The script takes the token from the link in the page, so this text is the same for every sign-in
 * and nothing has to be escaped for JavaScript. It sits in a template literal: a backtick would
 * end it, and a dollar sign before a brace would be filled in here, not in the browser. The count
 * is lowered before it is shown, so it goes from 8 to 7 after one second and the eighth tick
 * closes the tab, if the browser lets a script do that.
 */
const SUCCESS_SCRIPT = `
  const $ = (id) => document.getElementById(id);
  const say = (text) => { $('chip').textContent = text; };
  const link = $('open').href;
  // The token stays out of the browser's history.
  history.replaceState(null, '', '/');
  setTimeout(() => {
    try {
      location.href = link;
      say('Opening the IDE…');
    } catch {
      say('Use the button to open the IDE.');
    }
  }, 250);
  let left = 8;
  const timer = setInterval(() => {
    $('count').textContent = 'Auto-close in ' + --left + 's';
    if (left > 0) return;
    clearInterval(timer);
    window.close();
  }, 1000);
  $('close').onclick = () => window.close();
  $('copy').onclick = async () => {
    try {
      await navigator.clipboard.writeText(link);
      say('Link copied. Paste it in a browser address bar.');
    } catch {
      const field = document.body.appendChild(document.createElement('textarea'));
      field.value = link;
      field.select();
      say(document.execCommand('copy') ? 'Link copied.' : 'Copy failed. Use the Open button.');
      field.remove();
    }
  };`;

/** Says that the application asks first; it holds no token. */
export const confirmPage = (): BrowserPage =>
  page({
    title: `Almost there — ${DISPLAY_NAME}`,
    body: `
      <h1>One more step</h1>
      <p>Return to <b>${DISPLAY_NAME}</b> and confirm the account there.</p>`,
  });

/**
 * Title and body go into the HTML as they are, so whoever fills them escapes what comes from
 * outside, as `successPage` does with its link.
 */
interface Parts {
  readonly title: string;
  readonly body: string;
  /**
   * Left out, it becomes an empty string, and the page then gets no script element at all.
   */
  readonly script?: string;
}

function page({ title, body, script = '' }: Parts): BrowserPage {
  // Made anew for each page: 16 random bytes give 24 characters, which go into the policy and into
  // both tags.
  const nonce = randomBytes(16).toString('base64');
  // The nonce covers whole elements only. A `style` or `onclick` attribute in a body would be
  // ignored, which is why the script attaches its handlers itself.
  return {
    policy: `default-src 'none'; style-src 'nonce-${nonce}'; script-src 'nonce-${nonce}'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'`,
    html: `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${title}</title>
    <style nonce="${nonce}">${STYLE}</style>
  </head>
  <body>
    <main>${body}
    </main>
    ${script && `<script nonce="${nonce}">${script}</script>`}
  </body>
</html>
`,
  };
}

/**
 * The policy lets nothing be loaded, so an image or a web font named in here would stay away.
 */
const STYLE = `
  :root { color-scheme: dark; }
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #0e1217; color: #dbe2ea; font: 15px/1.55 system-ui, sans-serif; }
  main { max-width: 27rem; margin: 1.5rem; padding: 2rem; border: 1px solid #ffffff24; border-radius: 12px; background: #171d25; }
  h1 { margin: 0; font-size: 1.35rem; }
  p { margin: 0.75rem 0 0; color: #a3afbc; }
  b { color: #dbe2ea; }
  .actions { display: flex; flex-wrap: wrap; gap: 0.5rem; margin-top: 1.5rem; }
  a, button { padding: 0.45rem 0.9rem; border: 1px solid #ffffff24; border-radius: 7px; background: #1d242e; color: #dbe2ea; font: inherit; font-weight: 500; text-decoration: none; }
  a { border-color: transparent; background: #6fd3b4; color: #06231b; font-weight: 600; }
  a:focus-visible, button:focus-visible { outline: 2px solid #6fd3b4; outline-offset: 2px; }
  .state { display: flex; justify-content: space-between; margin-top: 1.5rem; font-size: 0.85rem; }
  #chip { color: #7fd08f; }`;

/**
 * One pass over the text, so the ampersands it puts in are not escaped again. Both kinds of quotes
 * are covered, which makes the result fit for attributes too.
 */
const escapeHtml = (text: string): string => text.replace(/[&<>"']/g, (sign) => `&#${sign.charCodeAt(0)};`);
