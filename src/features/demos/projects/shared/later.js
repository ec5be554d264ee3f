// @include fonts.js

/** Resolves once it has run; never, where the network does not answer. */
async function loadScript(src, integrity) {
  await whenLoaded;
  return new Promise((resolve) => {
    const script = Object.assign(document.createElement('script'), {
      src,
      integrity,
      crossOrigin: 'anonymous',
    });
    script.onload = resolve;
    document.head.append(script);
  });
}
