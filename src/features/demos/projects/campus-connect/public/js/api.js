/** What every page of the portal needs. Load this first, then the script of the page. */
window.CampusAPI = (() => {
  // @include campus/session.js

  function getUser() {
    try {
      return JSON.parse(storageGet(USER_KEY));
    } catch {
      return null;
    }
  }

  /** The person who is signed in, with this role if one is named; else null, and the page leads on. */
  async function ensureAuth(role) {
    const answer = await api('/api/me').catch(() => null);
    if (!answer?.user) {
      clearSession();
      location.replace('/login.html');
      return null;
    }
    const { token, user } = answer;
    setSession(token || getToken(), user);
    if (!role || user.role === role) return user;
    location.replace(portalForRole(user.role));
    return null;
  }

  return { api, getToken, getUser, setSession, clearSession, ensureAuth, portalForRole, showToast };
})();
