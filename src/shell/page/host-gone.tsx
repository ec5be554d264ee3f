import { CircleAlert } from 'lucide-preact';
import { hostIsThere } from '../../bridge/page/bridge.ts';
import './host-gone.css';

/** In a tab of an ordinary browser, which outlives its host: says that nothing behind the page answers any more. */
export function HostGone() {
  if (hostIsThere.value) return null;
  return (
    <div class="host-gone" role="alert">
      <CircleAlert size={16} />
      <p>
        <strong>Quorvia has stopped.</strong> Start it again and open the address it shows: your unsaved files
        come back there. Leave this tab open until then.
      </p>
    </div>
  );
}
