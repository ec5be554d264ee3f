// @include fonts.js

// @include campus/session.js

// @include campus/sign-in.js

/** The form is never sent by itself: nothing typed may reach an address. */
function wireForm(form, enterAs) {
  at('submitBtn').onclick = enterAs;
  form.onkeydown = (event) => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    enterAs();
  };
}

/** A page of its own still has its cookie. A frame of another site, whose storage is refused too, has nothing. */
function canKeepSession() {
  const probe = 'vevozudarurar_probe';
  storageSet(probe, 'kept');
  const isKept = storageGet(probe) === 'kept';
  storageRemove(probe);
  return isKept || window.top === window;
}

if (!canKeepSession()) {
  at('ownTab').hidden = false;
  at('entry').hidden = true;
}

// @include campus/look.js
