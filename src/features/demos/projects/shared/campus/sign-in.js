// ---- the way in

const at = (id) => document.getElementById(id);

/** Asks the server to let the person in, and leads to their portal. What hinders it stands above the form. */
async function enter(path, body, { incomplete, failed, query = '' }) {
  // Enter is pressed again while the first answer is on its way.
  if (at('submitBtn').disabled) return;
  at('submitBtn').disabled = true;
  at('error').classList.remove('show');
  try {
    const { token, user } = await api(path, { method: 'POST', body: JSON.stringify(body) });
    if (!token || !user?.role) throw new Error(incomplete);
    setSession(token, user);
    location.replace(portalForRole(user.role) + query);
  } catch (error) {
    at('error').textContent = error.message || failed;
    at('error').classList.add('show');
    at('submitBtn').disabled = false;
  }
}

/** The fields as they stand, or one of the accounts that are offered below them. */
function wireLogin(how) {
  const signIn = () => {
    const account = { email: at('email').value, password: at('password').value };
    return enter('/api/login', account, { failed: 'Could not sign in', ...how });
  };
  for (const button of document.querySelectorAll('.demo-accounts button')) {
    button.onclick = () => {
      at('email').value = button.dataset.email;
      at('password').value = button.dataset.pass;
      signIn();
    };
  }
  return signIn;
}
