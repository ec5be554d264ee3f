/**
 * Shows sellers their own products, which the server picks by the token. The cards are drawn
 * without a button, and a failed request puts its message in the grid instead.
 */
async function openDashboard() {
  const grid = at('sellerProductList');
  at('logoutBtn').addEventListener('click', logout);
  try {
    const { products } = await api('/api/seller/products');
    const none = html`<p class="hint">No products yet. Add your first product.</p>`;
    show(grid, html`${products.length ? products.map((product) => productCard(product)) : none}`);
  } catch (error) {
    show(grid, html`<p class="hint">${error.message}</p>`);
  }
}

if (requireRole('seller')) openDashboard();
