// ---- messages

/** Says something in the page itself: the browser's own message would stop everything around a preview. */
function openMessage(markup, look) {
  const dialog = Object.assign(document.createElement('dialog'), { className: look });
  show(dialog, html`<form method="dialog">${markup}<button class="primary">OK</button></form>`);
  dialog.addEventListener('close', () => dialog.remove());
  document.body.append(dialog);
  dialog.showModal();
}
