/**
 * Signs a person in through the form, or sends someone who already has a session to their portal.
 */
const { api, setSession, portalForRole } = CampusAPI;

// @include campus/sign-in.js

const signIn = wireLogin({ incomplete: 'Login response incomplete — try again' });

at('loginForm').addEventListener('submit', (event) => {
  event.preventDefault();
  signIn();
});

// A refusal here just means nobody is signed in, so it is swallowed and the form stays.
api('/api/me').then(
  ({ user }) => user?.role && location.replace(portalForRole(user.role)),
  () => {},
);
