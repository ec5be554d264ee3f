/** How many lines came and went. */
export const LineCounts = ({ plus, minus }: { readonly plus: number; readonly minus: number }) => (
  <span class="line-counts">
    {plus > 0 && <ins>+{plus}</ins>}
    {minus > 0 && <del>-{minus}</del>}
  </span>
);
