/**
 * What nobody catches stops the program where it is thrown: it would end without a word. From the first line of an ES
 * module a step into leads into the loader, which comes back much later. And the debugger would keep back what the program says
 * until its line ends: a question would show after its answer.
 */
async (places) => {
  if (!globalThis.ownBreakpoints) {
    const { step, next } = Object.getOwnPropertyDescriptors(globalThis);
    Object.defineProperty(globalThis, 'step', {
      configurable: true,
      get: () => (globalThis.isAtModule ? next : step).get.call(globalThis),
    });
    Debugger.on('paused', ({ reason, data }) => {
      globalThis.isAtModule = false;
      globalThis.hasFailed = reason === 'exception' || reason === 'promiseRejection';
      if (hasFailed) {
        console.log(`Uncaught ${data?.description ?? data?.value}`);
      }
    });
    await Debugger.setPauseOnExceptions({ state: 'uncaught' });
    const { stdout } = process._getActiveHandles().find(({ spawnfile }) => spawnfile);
    let isWithinLine = false;
    stdout.removeAllListeners('data').on('data', (chunk) => {
      const marked = chunk.replace(/\r\n|\r|\n/g, '\n< ');
      const begun = isWithinLine ? marked : `\b< ${marked}`;
      isWithinLine = !marked.endsWith('\n< ');
      process.stdout.write(`${begun}${isWithinLine ? '' : '\n'}debug> `);
    });
  }
  for (const breakpointId of globalThis.ownBreakpoints ?? [])
    await Debugger.removeBreakpoint({ breakpointId });
  globalThis.ownBreakpoints = [];
  for (const place of places) {
    const set = await Debugger.setBreakpointByUrl(place).catch(() => undefined);
    if (set) globalThis.ownBreakpoints.push(set.breakpointId);
  }
  console.log('__KUV_VAR__:null');
};
