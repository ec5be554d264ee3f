/** The live preview's panel: its address, the frame with the page, and in words why there is none. */
import './panel.css';
import { effect } from '@preact/signals';
import { ExternalLink, RotateCw, X } from 'lucide-preact';
import type { ComponentChildren } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { openWebView } from '../../../shell/page/web-view.ts';
import { IconButton } from '../../../ui/controls.tsx';
import { currentDocument } from '../../editor/page/documents.ts';
import {
  focusPreview,
  followAddress,
  footText,
  goToTyped,
  hasEnded,
  hear,
  hide,
  isLoading,
  openBestPreview,
  openInSystemBrowser,
  order,
  problem,
  reloadCurrent,
  typeAddress,
  typed,
} from './preview.ts';
import { devServer, findDevServer, type Problem } from './ways.ts';

/**
 * Only the measured width is state of its own. The rest is read from signals, so the panel renders
 * again when one of them changes. Page is mounted whether or not there is a problem, and Nothing
 * is put beside it, so a problem does not cost the open web view.
 */
export function PreviewPanel() {
  const [pageWidth, setPageWidth] = useState(0);
  // The empty list runs the search once per mounting. `void` drops the promise, because an effect
  // may return nothing but a cleanup function.
  useEffect(() => void findDevServer(), []);
  return (
    <div class="preview">
      <header class="side-title row">
        <h2 class="cut">Live Preview</h2>
        <IconButton icon={RotateCw} label="Refresh" onClick={() => reloadCurrent()} />
        <IconButton icon={ExternalLink} label="Open in system browser" onClick={openInSystemBrowser} />
        <IconButton icon={X} label="Close preview" onClick={hide} />
      </header>
      <form
        class="preview-address"
        onSubmit={() => {
          focusPreview();
          void goToTyped();
        }}
      >
        <input
          aria-label="Address"
          spellcheck={false}
          autocomplete="off"
          placeholder={devServer.value.url}
          value={typed.value}
          onInput={(event) => typeAddress(event.currentTarget.value)}
          onFocus={(event) => event.currentTarget.select()}
          onBlur={followAddress}
        />
        <button type="submit">Go</button>
      </form>
      <div class="preview-page">
        {isLoading.value && <div class="preview-loading" role="progressbar" aria-label="Loading" />}
        <Page onWidth={setPageWidth} />
        {problem.value && <Nothing why={problem.value} />}
      </div>
      <footer class="preview-foot" tabIndex={-1}>
        <span role="status">
          {hasEnded.value ? 'The server has ended — the page stands as it was' : footText.value}
        </span>
        {!problem.value && <span class="preview-width">{pageWidth} px wide</span>}
      </footer>
    </div>
  );
}

/** The frame stays as long as the panel does; what it is to show comes as an order. */
function Page({ onWidth }: { onWidth: (px: number) => void }) {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const element = place.current!;
    // An observer also reports once right after `observe`, so the footer gets its first width
    // without any resizing.
    const observer = new ResizeObserver(() => onWidth(element.clientWidth));
    observer.observe(element);
    // Does nothing until the view is open, so the cleanup can call it at any moment.
    let stop = () => {};
    let isGone = false;
    const opening = openWebView(element, hear).then((view) => {
      // If the panel closes while the view is still being opened, the cleanup has already run with
      // the empty `stop`. Nobody else would close this view then.
      if (isGone) return view.close();
      // Runs at once with the order that stands, then again for each new value of the signal. An
      // order given before the view was open is therefore not lost.
      const end = effect(() => {
        const { address, isAnew, isUnasked } = order.value;
        if (isAnew || (address === view.address && address !== 'about:blank')) void view.reload(isUnasked);
        else view.load(address);
      });
      stop = () => {
        end();
        view.close();
      };
    });
    // The effect cannot await the opening, so a failure goes to the window's error event. `stop`
    // is still the empty one then, and the cleanup works as usual.
    opening.catch(reportError);
    return () => {
      // Reaches a view that is still on its way, as `stop` reaches one that is open. Both are
      // needed, since the cleanup can't tell which case it is in.
      isGone = true;
      observer.disconnect();
      stop();
    };
  }, [onWidth]);
  // Hidden and not removed during a problem, because the view hangs on this element. `||
  // undefined` leaves `data-ended` off altogether; a plain `false` would be written out as the
  // text "false", which a selector for the bare attribute matches too.
  return (
    <div
      ref={place}
      class="preview-frame"
      hidden={problem.value !== undefined}
      data-ended={hasEnded.value || undefined}
    />
  );
}

/**
 * The two kinds that return early bring their own text. Their returns also narrow the type, so
 * that Reason accepts what is left.
 */
function Nothing({ why }: { why: Problem }) {
  if (why.kind === 'starting') {
    return (
      <div class="preview-nothing">
        <p role="status">{why.text}</p>
        <p class="preview-hint">The first time, its packages are installed: that can take a minute.</p>
      </div>
    );
  }
  if (why.kind === 'project') {
    return (
      <div class="preview-nothing" data-selectable>
        <h3>Preview not loaded</h3>
        <p>{why.text}</p>
        <button type="button" onClick={() => openBestPreview()}>
          Try again
        </button>
      </div>
    );
  }
  // Only a problem with a `url` promises that the page will come by itself; without one there is
  // no address to wait for.
  return (
    <div class="preview-nothing" data-selectable>
      <h3>Preview not loaded</h3>
      <Reason why={why} />
      {'url' in why && <p>It shows here as soon as it answers.</p>}
      <p class="preview-hint">
        Default preview URL: {devServer.value.url} — e.g. Vite :5173, Next :3000, or your API port
      </p>
    </div>
  );
}

function Reason({ why }: { why: Exclude<Problem, { kind: 'starting' | 'project' }> }): ComponentChildren {
  const go = <b>Go</b>;
  const host = 'url' in why ? /\/\/([^/]+)/.exec(why.url)?.[1] : undefined;
  // With a PHP document in the editor and that host, the advice is `php -S localhost:8000`, which
  // listens just where the preview looks. Without a host the server's own command is named, even
  // for PHP.
  const command =
    host && currentDocument.value?.language === 'php' ? `php -S ${host}` : devServer.value.command;
  // Without a command the brackets vanish as well. The space before them belongs to this piece, so
  // "dev server" is followed directly by the comma or full stop.
  const example = command && (
    <>
      {' '}
      (<code>{command}</code>)
    </>
  );
  switch (why.kind) {
    case 'empty':
      return <p>Start your project's dev server (any stack), then press {go} or ↻ Refresh.</p>;
    case 'blocked':
      return (
        <>
          <p>
            Live Preview is for <b>your project</b>, not the IDE service host.
          </p>
          <p>
            Start your project's dev server{example}, enter its URL above (such as{' '}
            <code>http://localhost:5173</code>), then press {go}.
          </p>
          <p>
            Or open an <code>index.html</code> file in your workspace and toggle preview again.
          </p>
        </>
      );
    case 'unreachable':
      return (
        <p>
          Cannot reach <b>{why.url}</b> ({why.reason}). Start your project's dev server{example}, enter its
          URL above, then press {go}.
        </p>
      );
    case 'refused':
      return (
        <p>
          Nothing is listening at <b>{why.url}</b>. Start your project's dev server{example}, then press {go}{' '}
          or ↻.
        </p>
      );
    case 'nothing':
      return (
        <>
          <p>
            No HTML file preview and nothing is running at <b>{why.url}</b>.
          </p>
          <p>
            Open <code>login.html</code> / <code>index.html</code> and toggle preview again, or start a dev
            server{example} and press {go}.
          </p>
        </>
      );
    case 'failed':
      return (
        <p>
          Could not load preview (error {why.code}). Check the URL and try again, or open it in the system
          browser, which says why.
        </p>
      );
    case 'other':
      return <p>{why.text}</p>;
  }
}
