/** Where buttons stand in a row, the arrow keys lead from one to the next, as in the system's own dialogs. */
const ROWS = 'footer, nav';
const STEPS: Partial<Record<string, 1 | -1>> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 };

export function leadThroughButtons(): void {
  addEventListener('keydown', (event) => {
    const { key, target, ctrlKey, metaKey, altKey, shiftKey } = event;
    const step = STEPS[key];
    if (!step || event.defaultPrevented || ctrlKey || metaKey || altKey || shiftKey) return;
    if (!(target instanceof HTMLButtonElement)) return;
    const buttons = [...(target.closest(ROWS)?.querySelectorAll('button') ?? [])].filter(
      (button) => !button.disabled && button.checkVisibility(),
    );
    const next = buttons[buttons.indexOf(target) + step];
    if (!next) return;
    event.preventDefault();
    next.focus();
  });
}
