const CHECKOUT = 'https://checkout.razorpay.com/v1/checkout.js';

/** Lines of `id`, `title`, `price` and `qty`. */
let cart = JSON.parse(sessionStorage.getItem('shoplite_cart') || '[]');
let products = [];
let razorpayKey = '';

async function openShop() {
  at('logoutBtn').addEventListener('click', logout);
  at('cartBtn').addEventListener('click', () => showCart(at('cartPanel').classList.contains('hidden')));
  at('productGrid').addEventListener('click', ({ target }) => {
    if (target.dataset.id) addToCart(target.dataset.id);
  });
  // The button stays disabled until checkout settles, so a second click cannot ask for another
  // order meanwhile.
  at('checkoutBtn').addEventListener('click', ({ target }) => whileBusy(target, checkout));
  renderCart();
  try {
    // The configuration comes first, so the key is set before any product can be put in the cart
    // from the grid. If either request fails, its message takes the place of the products.
    const config = await api('/api/config');
    razorpayKey = config.razorpayKey;
    if (config.razorpayEnabled) {
      document.head.append(Object.assign(document.createElement('script'), { src: CHECKOUT }));
    }
    ({ products } = await api('/api/products'));
    const button = ({ id }) =>
      html`<button type="button" class="primary" data-id="${id}">Add to cart</button>`;
    const none = html`<p class="hint">No products yet.</p>`;
    show(
      at('productGrid'),
      html`${products.length ? products.map((one) => productCard(one, button(one))) : none}`,
    );
  } catch (error) {
    show(at('productGrid'), html`<p class="hint">${error.message}</p>`);
  }
}

// ---- the cart, kept until it is paid or the tab is closed

function addToCart(id) {
  // The id comes from a data attribute and is text, so a product id of 2 is compared as "2". The
  // cart line keeps the original id.
  const product = products.find((one) => String(one.id) === id);
  const line = cart.find((one) => one.id === product.id);
  if (line) line.qty += 1;
  else cart.push({ id: product.id, title: product.title, price: product.price, qty: 1 });
  keepCart();
}

function keepCart() {
  sessionStorage.setItem('shoplite_cart', JSON.stringify(cart));
  renderCart();
}

/** Gives back the total. */
function renderCart() {
  // Serves both the price and the count: two headphones at 79.99 and one backpack at 59.50 give a
  // total of 219.48 and "Cart (3)".
  const sum = (numberOf) => cart.reduce((total, line) => total + numberOf(line), 0);
  const total = sum(({ price, qty }) => price * qty);
  const item = ({ title, price, qty }) =>
    html`<li><span>${title} × ${qty}</span><span>${money(price * qty)}</span></li>`;
  show(
    at('cartList'),
    html`${cart.length ? cart.map(item) : html`<li class="hint">Nothing in it yet.</li>`}`,
  );
  at('cartTotal').textContent = `Total: ${money(total)}`;
  at('cartBtn').textContent = `Cart (${sum(({ qty }) => qty)})`;
  return total;
}

function showCart(isOpen) {
  at('cartPanel').classList.toggle('hidden', !isOpen);
  at('cartBtn').setAttribute('aria-expanded', isOpen);
}

// ---- checkout

async function checkout() {
  const total = renderCart();
  if (cart.length === 0) return tell('Cart is empty');
  try {
    // The total goes out in rupees and the server turns it into paise, so 208.50 comes back as an
    // amount of 20850, the unit payInWindow hands on.
    const asked = await post('/api/razorpay/create-order', { amount: total });
    const isDemo = asked.demo || !razorpayKey;
    const payment = isDemo
      ? { razorpay_order_id: asked.orderId, razorpay_payment_id: 'demo' }
      : await payInWindow(asked);
    // The window was closed without paying: the cart stays as it is for another try.
    if (!payment) return;
    const { order } = await post('/api/razorpay/verify', payment);
    // Emptied only after the server has verified the payment; a failure before this line leaves
    // the cart whole.
    cart = [];
    keepCart();
    showCart(false);
    tell(isDemo ? 'Demo checkout complete (Razorpay test keys not configured).' : 'Payment successful!', {
      isGood: true,
      detail: `Order ${order.id} · ${money(order.total)}`,
    });
  } catch (error) {
    tell(error.message || 'Checkout failed');
  }
}

/** What Razorpay says of the payment; nothing when its window was closed without one. */
function payInWindow({ orderId, amount, currency }) {
  // Thrown before the promise exists, yet still inside checkout's try, so the buyer reads this
  // message.
  if (!window.Razorpay) {
    throw new Error('The payment window did not load. Check your connection, then reload this page.');
  }
  // The handler's answer goes unchanged to the verify route, which reads the order id, payment id
  // and signature from it. Dismissing resolves with undefined instead of rejecting, so checkout
  // can tell it from an error.
  return new Promise((resolve) => {
    new window.Razorpay({
      key: razorpayKey,
      order_id: orderId,
      amount,
      currency,
      name: 'ShopLite Pro',
      description: 'Order checkout',
      handler: resolve,
      modal: { ondismiss: () => resolve() },
    }).open();
  });
}

if (requireRole('buyer')) openShop();
