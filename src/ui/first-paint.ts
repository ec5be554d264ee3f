/** Runs once the page shows something: for work that would only delay that. */
export function afterFirstPaint(run: () => unknown): void {
  new PerformanceObserver((seen, observer) => {
    if (seen.getEntriesByName('first-contentful-paint').length === 0) return;
    observer.disconnect();
    run();
  }).observe({ type: 'paint', buffered: true });
}
