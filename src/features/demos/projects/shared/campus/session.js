// ---- the session: its token goes with each request, since a frame of another site has no cookie

const TOKEN_KEY = 'vevozudarurar_token';
const USER_KEY = 'vevozudarurar_user';

/** The tab's own storage first. Where a storage is refused, the others do. */
function eachStorage(use) {
  return ['sessionStorage', 'localStorage'].flatMap((name) => {
    try {
      return [use(window[name])];
    } catch {
      return [];
    }
  });
}

const storageGet = (key) => eachStorage((storage) => storage.getItem(key)).find(Boolean) ?? '';
const storageSet = (key, value) => eachStorage((storage) => storage.setItem(key, value));
const storageRemove = (key) => eachStorage((storage) => storage.removeItem(key));

const getToken = () => storageGet(TOKEN_KEY);

function setSession(token, user) {
  if (token) storageSet(TOKEN_KEY, token);
  if (user) storageSet(USER_KEY, JSON.stringify(user));
}

function clearSession() {
  storageRemove(TOKEN_KEY);
  storageRemove(USER_KEY);
}

const portalForRole = (role) => (role === 'admin' ? '/admin.html' : '/student.html');

/** Asks the server. A refusal is an error with its message and `status`. */
async function api(path, options = {}) {
  const token = getToken();
  const headers = { 'Content-Type': 'application/json', ...options.headers };
  if (token) headers.Authorization = `Bearer ${token}`;
  const response = await fetch(path, { credentials: 'same-origin', ...options, headers }).catch(() => {
    throw new Error('The portal does not answer. Try again in a moment.');
  });
  const answer = (await response.json().catch(() => null)) ?? {};
  if (response.ok) return answer;
  throw Object.assign(new Error(answer.message || 'Request failed'), { status: response.status });
}

function showToast(message) {
  let toast = document.getElementById('toast');
  if (!toast) {
    toast = Object.assign(document.createElement('div'), { id: 'toast', className: 'toast', role: 'status' });
    document.body.append(toast);
    // Its first state has to be there before it can slide in from it.
    toast.getBoundingClientRect();
  }
  toast.textContent = message;
  toast.classList.add('show');
  setTimeout(() => toast.classList.remove('show'), 2400);
}
