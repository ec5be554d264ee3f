// Runs before the first paint, so that a light window never flashes dark.
try {
  if (localStorage.getItem('kuv_ide_theme') === 'vs') document.documentElement.dataset.theme = 'light';
} catch {}
