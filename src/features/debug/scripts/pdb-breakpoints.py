# A line without code hands its breakpoint to the next one that has some. Stepping stays in the person's own code, and
# on its lines: at the end of a function a second step out would run away.
import contextlib, io, linecache, os
own = os.path.join(os.getcwd(), '')
def is_skipped(name):
    path = getattr(sys.modules.get(name), '__file__', None) or ''
    return name is not None and (not path.startswith(own) or 'site-packages' in path)
debug.skip, debug.is_skipped_module = [''], is_skipped
def leave(frame, value):
    caller = frame.f_back
    while caller and is_skipped(caller.f_globals.get('__name__')): caller = caller.f_back
    # Behind the program stands a line of the debugger's own.
    if caller is None or caller.f_code.co_filename == '<string>' and caller.f_back.f_globals.get('__name__') == 'bdb':
        return debug.set_continue()
    caller.f_trace = caller.f_trace or debug.trace_dispatch
    if debug.stopframe is None: debug.set_step()
    else: debug.set_next(caller)
debug.user_return = leave
debug.user_call = lambda frame, arguments: None
with contextlib.redirect_stdout(io.StringIO()):
    shown, debug.stdout = debug.stdout, io.StringIO()
    try:
        debug.clear_all_breaks()
        for place in given:
            for line in range(place['line'], len(linecache.getlines(place['filePath'])) + 1):
                if debug.checkline(place['filePath'], line):
                    debug.set_break(place['filePath'], line)
                    break
    finally: debug.stdout = shown
