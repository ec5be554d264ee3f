/** In a tab of the platform's website a twin stands in the host's place. */
import { connectHost, hasDesktop } from '../../../bridge/page/bridge.ts';

if (!hasDesktop) {
  // What is asked before the twin is there waits for it.
  const early: string[] = [];
  let ask = (text: string): void => void early.push(text);
  let tell = (_: string): void => {};
  connectHost({ send: (text) => ask(text), onText: (run) => void (tell = run), onClosed() {} });
  void import('./twin.ts').then(({ createTwin }) => {
    ask = createTwin((text) => tell(text));
    for (const text of early) ask(text);
  });
}
