/**
 * What nobody catches stops the program where it is thrown: it would end without a word. From the first line of an ES
 * module a step into leads into the loader, which comes back much later.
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
