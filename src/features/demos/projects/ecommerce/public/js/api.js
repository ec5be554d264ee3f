// What all pages of the shop have in common.

// @include markup.js

// @include fonts.js

// @include message.js

loadFonts('https://fonts.googleapis.com/css2?family=Inter:wght@400;500;600;700&display=swap');

const at = (id) => document.getElementById(id);

/** "₹149.00" */
const money = (amount) => `₹${Number(amount || 0).toFixed(2)}`;

// ---- who is there, until the tab is closed

const getToken = () => sessionStorage.getItem('shoplite_token') || '';

function setAuth(token, role) {
  sessionStorage.setItem('shoplite_token', token);
  sessionStorage.setItem('shoplite_role', role);
}

function clearAuth() {
  for (const key of ['token', 'role', 'cart']) sessionStorage.removeItem(`shoplite_${key}`);
}

/** Sends everybody else to the sign-in page. The server decides by the token what they may do. */
function requireRole(role) {
  const isRight = sessionStorage.getItem('shoplite_role') === role;
  if (!isRight) location.replace('/login.html');
  return isRight;
}

async function logout() {
  await api('/api/auth/logout', { method: 'POST' }).catch(() => {});
  clearAuth();
  location.href = '/login.html';
}

// ---- the server

/** Gives its answer, or fails with the message that came instead. */
async function api(path, options = {}) {
  const headers = { ...options.headers };
  if (!(options.body instanceof FormData)) headers['Content-Type'] = 'application/json';
  if (getToken()) headers.Authorization = `Bearer ${getToken()}`;
  const response = await fetch(path, { ...options, headers }).catch(() => {
    throw new Error('The shop does not answer. Try again in a moment.');
  });
  const answer = await response.json().catch(() => ({}));
  if (!response.ok) throw new Error(answer.message || 'Request failed');
  return answer;
}

const post = (path, body) => api(path, { method: 'POST', body: JSON.stringify(body) });

/** The button waits, and cannot be pressed again meanwhile. */
async function whileBusy(button, work) {
  button.disabled = true;
  try {
    return await work();
  } finally {
    button.disabled = false;
  }
}

// ---- products, and what is said of them

const productCard = ({ id, title, description, price, image_url }, button) => html`
  <article class="card product-card" data-key="${id}">
    <img src="${image_url}" alt="" />
    <h2>${title}</h2>
    <p class="hint">${description}</p>
    <p class="price">${money(price)}</p>
    ${button}
  </article>`;

function tell(message, { isGood = false, detail } = {}) {
  const more = detail && html`<p class="hint">${detail}</p>`;
  openMessage(html`<p>${message}</p>${more}`, isGood ? 'card good' : 'card');
}
