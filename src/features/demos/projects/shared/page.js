// @include markup.js

// ---- the server

/** Sends what a button stands for. The page changes once the server tells of it; until then the button may say so. */
async function press(button, url, body, meanwhile) {
  const hadFocus = document.activeElement === button;
  const usual = button.textContent;
  if (meanwhile) button.textContent = meanwhile;
  button.disabled = true;
  button.setAttribute('aria-busy', 'true');
  try {
    const headers = { 'Content-Type': 'application/json' };
    return await fetch(url, { method: 'POST', headers, body: body && JSON.stringify(body) });
  } catch {
    return undefined;
  } finally {
    button.removeAttribute('aria-busy');
    button.disabled = false;
    if (meanwhile) button.textContent = usual;
    if (hadFocus && document.activeElement === document.body) button.focus();
  }
}

/** Loads the state once, then follows the server's stream. A chip in the header, if there is one, says how that goes. */
function follow({ load, event, render, offline = '○ Offline', reconnecting = '○ Reconnecting' }) {
  const chip = document.getElementById('liveChip');
  const say = (text, isLive = false) => {
    if (!chip) return;
    chip.textContent = text;
    chip.className = isLive ? 'pill pill--live' : 'pill pill--off';
  };
  let hasHeard = false;

  load()
    .then((data) => {
      // What the stream has brought meanwhile is newer.
      if (!hasHeard) render(data);
      say('● Live', true);
    })
    .catch(() => hasHeard || say(offline));

  const listen = () => {
    const stream = new EventSource('/api/stream');
    stream.addEventListener(event, (message) => {
      let data;
      try {
        data = JSON.parse(message.data);
      } catch {
        return;
      }
      hasHeard = true;
      render(data);
      say('● Live', true);
    });
    stream.onerror = () => {
      say(reconnecting);
      // Most drops the browser mends by itself; here it has given up.
      if (stream.readyState === EventSource.CLOSED) setTimeout(listen, 3000);
    };
  };
  listen();
}

async function getJson(url) {
  const response = await fetch(url);
  if (!response.ok) throw new Error(`${url} answered ${response.status}`);
  return response.json();
}

/** A time of day as people here write it; `second: '2-digit'` adds the seconds. */
const timeOf = (time, options) =>
  new Date(time).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit', ...options });

/** How fast the animations of these elements run: 1 as drawn, 0 rests. They go on from where they stand. */
function pace(elements, rate) {
  for (const element of elements) {
    for (const animation of element.getAnimations()) {
      if (animation.playbackRate !== rate) animation.updatePlaybackRate(rate);
    }
  }
}
