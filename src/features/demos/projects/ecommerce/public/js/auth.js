// Signs a person in: email and password go to the server, and the returned token and role are
// stored before the page changes, since the next page checks the role at once. A refusal is shown
// in the form.
at('loginForm').addEventListener('submit', async (event) => {
  event.preventDefault();
  at('loginError').textContent = '';
  const account = { email: at('email').value.trim(), password: at('password').value };
  try {
    const { token, role } = await whileBusy(event.submitter, () => post('/api/auth/login', account));
    setAuth(token, role);
    location.href = role === 'seller' ? '/seller.html' : '/buyer.html';
  } catch (error) {
    at('loginError').textContent = error.message || 'Login failed';
  }
});
