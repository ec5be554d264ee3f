/** Asks side by side what it can: each round takes 40 ms. */
async (watches) => {
  // Maps script ids to paths by parsing the printed list: a line like "* 63: app.js" gives 63 →
  // app.js. Lines of another form only add a useless "undefined" key.
  const paths = Object.fromEntries(
    util
      .inspect(scripts)
      .split('\n')
      .map((line) => (/^. (\d+): (.*)$/.exec(line) ?? []).slice(1)),
  );
  // A script without a known path counts as Node's own.
  const isOwn = ({ location }) => !(paths[location.scriptId] ?? 'node:').startsWith('node:');
  const stack = Array.from(backtrace ?? []);
  // After an uncaught error Node's own frames may be on top, so the stack starts at the first
  // frame outside them; if there is none, -1 becomes 0 and all stay.
  const own = stack.slice(globalThis.hasFailed ? Math.max(0, stack.findIndex(isOwn)) : 0);
  const [top] = own;
  if (!top) return console.log('__KUV_VAR__:null');
  const { callFrameId, scopeChain } = top;
  // Set only while undefined: the paused handler in node-breakpoints.js makes it false, and ??=
  // leaves that, so later stops use the ordinary step again.
  globalThis.isAtModule ??= scopeChain.some(({ type }) => type === 'module');
  const outside = scopeChain.findIndex(({ type }) => ['global', 'closure', 'script'].includes(type));
  const local = scopeChain.findIndex(({ type }) => type === 'local' || type === 'module');
  // Keeps scopes up to the function's or module's own: block, local, closure, global gives the
  // first two. Without such a scope, it keeps those before the first outer one.
  const scopes = scopeChain.slice(0, local < 0 ? outside : local + 1);
  const [{ result: inspect }, properties, evaluated] = await Promise.all([
    Runtime.evaluate({
      expression: "require('util').inspect",
      includeCommandLineAPI: true,
      objectGroup: 'look',
    }),
    Promise.all(
      scopes.map(({ object: { objectId } }) => Runtime.getProperties({ objectId, ownProperties: true })),
    ),
    Promise.all(
      watches.map((expression) =>
        Debugger.evaluateOnCallFrame({
          callFrameId,
          expression,
          objectGroup: 'look',
          silent: true,
        }),
      ),
    ),
  ]);

  const found = new Map();
  for (const { result } of properties) {
    // __dirname among the names marks a CommonJS wrapper, whose five parameters are not the
    // person's variables.
    const given = result.some(({ name }) => name === '__dirname')
      ? ['exports', 'require', 'module', '__filename', '__dirname']
      : [];
    for (const { name, value } of result) {
      // Scopes come innermost first, so a shadowed outer variable does not replace the inner one.
      if (name !== 'this' && !given.includes(name) && !found.has(name)) found.set(name, value);
    }
  }

  // Runs inspect inside the program, passed as this. Values that JSON cannot carry, such as NaN or
  // 10n, go as unserializableValue.
  const show = async (name, { objectId, unserializableValue, value }) => {
    const shown = await Runtime.callFunctionOn({
      objectId: inspect.objectId,
      functionDeclaration:
        'function (value) { return this(value, { breakLength: Infinity, customInspect: false }); }',
      arguments: [objectId ? { objectId } : unserializableValue ? { unserializableValue } : { value }],
      returnByValue: true,
      silent: true,
    });
    return { name, value: String(shown.result.value).slice(0, 2000) };
  };
  const [variables, watched] = await Promise.all([
    Promise.all(
      [...found]
        .filter(([, value]) => value)
        .slice(0, 200)
        .map(([name, value]) => show(name, value)),
    ),
    Promise.all(
      evaluated.map(({ result, exceptionDetails }, at) =>
        exceptionDetails
          ? {
              name: watches[at],
              isError: true,
              value: String(result.description ?? result.value).split('\n')[0],
            }
          : show(watches[at], result),
      ),
    ),
  ]);
  // Only after every show call, as they need the inspect handle held in this group.
  Runtime.releaseObjectGroup({ objectGroup: 'look' });
  const frames = own.map(({ functionName, location }) => ({
    name: functionName || '(anonymous)',
    path: paths[location.scriptId] ?? '',
    line: location.lineNumber + 1,
  }));
  console.log(`__KUV_VAR__:${JSON.stringify({ frames, variables, watches: watched })}`);
};
