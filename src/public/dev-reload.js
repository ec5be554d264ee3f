// Only in pages that `npm run dev` builds: loads the page again once it has been built anew.
let shown = '';
setInterval(async () => {
  const answer = await fetch('/').catch(() => undefined);
  const built = answer?.ok ? await answer.text() : '';
  if (shown && built && built !== shown) location.reload();
  shown ||= built;
}, 1000);
