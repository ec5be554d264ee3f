// ---- from the network: the page is complete without it, and never waits

const whenLoaded = new Promise((resolve) => {
  if (document.readyState === 'complete') resolve();
  else addEventListener('load', resolve, { once: true });
});

async function loadFonts(href) {
  await whenLoaded;
  document.head.append(Object.assign(document.createElement('link'), { rel: 'stylesheet', href }));
}
