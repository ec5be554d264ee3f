// @include markup.js

// @include fonts.js

// @include campus/session.js

// @include campus/words.js

// ---- the frame of every page behind the sign-in

const send = (method, path, body) => api(path, { method, body: body && JSON.stringify(body) });

function goLogin() {
  clearSession();
  location.replace(document.body.dataset.login);
}

function wireNav() {
  const tab = document.querySelector(`.subnav [data-tab="${document.body.dataset.tab}"]`);
  tab.classList.add('is-active');
  tab.setAttribute('aria-current', 'page');
  // Where the page is narrow, the tabs scroll.
  tab.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

function wireLogout() {
  at('logoutBtn').onclick = async () => {
    await send('POST', '/api/logout').catch(() => {});
    goLogin();
  };
}

/** Starts a page: only who has this role sees what `load` brings. */
async function requireRole(role, load) {
  try {
    const { token, user } = await api('/api/me');
    if (user.role !== role) return location.replace(portalForRole(user.role));
    setSession(token, user);
    fillUser(user);
    wireLogout();
    await load(user);
  } catch (error) {
    if (error.status === 401) return setTimeout(goLogin, 500);
    at('trouble').firstChild.textContent = error.message;
    at('trouble').hidden = false;
  }
}

/** Asks in the page: in a frame of another site the browser answers its own question with no. */
function ask(question, yes) {
  const dialog = Object.assign(document.createElement('dialog'), { className: 'ask' });
  show(
    dialog,
    html`
      <p>${question}</p>
      <div class="actions">
        <button type="button" class="btn btn--ghost btn--sm">Cancel</button>
        <button type="button" class="btn btn--sm" value="yes">${yes}</button>
      </div>`,
  );
  document.body.append(dialog);
  dialog.addEventListener('click', ({ target }) => target.matches('button') && dialog.close(target.value));
  dialog.showModal();
  return new Promise((resolve) => {
    dialog.addEventListener('close', () => {
      dialog.remove();
      resolve(dialog.returnValue === 'yes');
    });
  });
}

/** Does what a button stands for, and tells how it went. `renew` brings the page up to date. */
async function act(button, request, { done, failed, renew }) {
  // What stands in a list is drawn anew with it.
  const list = button.closest('[tabindex]');
  const hadFocus = document.activeElement === button;
  button.disabled = true;
  try {
    await request();
    showToast(done);
    await renew();
    if (!list) button.disabled = false;
  } catch (error) {
    showToast(error.message || failed);
    button.disabled = false;
  }
  if (!hadFocus || document.activeElement !== document.body) return;
  if (button.isConnected && !button.disabled) button.focus();
  else list?.focus();
}

/** One listener for all buttons of a list that carry `data-<name>`. */
function onPress(list, name, press) {
  list.addEventListener('click', ({ target }) => {
    const button = target.closest(`button[data-${name}]`);
    if (button) press(button, button.dataset[name]);
  });
}

wireNav();

// @include campus/look.js
