/**
 * Sends the add-product form as FormData, so the picture travels with the fields and api() leaves
 * the Content-Type to the browser. Success leads to the seller's list; a failure keeps the form
 * filled and shows why.
 */
async function publish(event) {
  event.preventDefault();
  at('formError').textContent = '';
  const body = new FormData(event.target);
  try {
    await whileBusy(event.submitter, () => api('/api/seller/products', { method: 'POST', body }));
    location.href = '/seller.html';
  } catch (error) {
    at('formError').textContent = error.message || 'Could not add product';
  }
}

if (requireRole('seller')) at('addProductForm').addEventListener('submit', publish);
