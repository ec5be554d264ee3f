import contextlib, importlib.machinery, io, json, linecache, os, pdb, threading

if not hasattr(debug, 'take'):
    # Stepping stays in the person's own code, and on its lines: at the end of a function a second step out would run away.
    own = os.path.join(os.getcwd(), '')
    def is_skipped(name):
        path = getattr(sys.modules.get(name), '__file__', None) or ''
        return name is not None and (not path.startswith(own) or 'site-packages' in path)
    def leave(frame, value):
        caller = frame.f_back
        while caller and is_skipped(caller.f_globals.get('__name__')): caller = caller.f_back
        # Behind the program stands a line of the debugger's own.
        if caller is None or caller.f_code.co_filename == '<string>' and caller.f_back.f_globals.get('__name__') == 'bdb':
            return debug.set_continue()
        caller.f_trace = caller.f_trace or debug.trace_dispatch
        if debug.stopframe is None: debug.set_step()
        else: debug.set_next(caller)
    debug.skip, debug.is_skipped_module = [''], is_skipped
    debug.user_return, debug.user_call = leave, lambda frame, arguments: None

    # A line without code hands its breakpoint to the next one that has some.
    def take(places):
        with contextlib.redirect_stdout(io.StringIO()):
            shown, debug.stdout = debug.stdout, io.StringIO()
            try:
                debug.clear_all_breaks()
                for place in places:
                    for line in range(place['line'], len(linecache.getlines(place['filePath'])) + 1):
                        if debug.checkline(place['filePath'], line):
                            debug.set_break(place['filePath'], line)
                            break
            finally: debug.stdout = shown
    debug.take = take

    # Servers answer in threads of their own. One of them stands at the prompt at a time, and a step stays in its thread.
    debug.thread, turn = threading.get_ident(), threading.RLock()
    def stop_here(frame):
        return debug.thread == threading.get_ident() and pdb.Pdb.stop_here(debug, frame)
    def interaction(*what):
        with turn:
            # The program has ended meanwhile.
            if debug.quitting and threading.current_thread() is not threading.main_thread(): return
            debug.thread = threading.get_ident()
            pdb.Pdb.interaction(debug, *what)
    debug.stop_here, debug.interaction = stop_here, interaction

    # What was set while the program ran, a new thread finds in a file.
    def when_written():
        try: return os.stat(given['later']).st_mtime_ns
        except OSError: return None
    known, looking = when_written(), threading.Lock()
    def begin(frame, event, argument):
        global known
        with looking:
            if known != when_written():
                known = when_written()
                with open(given['later']) as file: take(json.load(file))
        sys.settrace(debug.trace_dispatch)
        return debug.trace_dispatch(frame, event, argument)
    threading.settrace(begin)

    # To follow changes of their files, some run the program again in a process that no debugger sees.
    in_this_process = {
        'werkzeug._reloader': lambda serve, *others, **options: serve(),
        'django.utils.autoreload': lambda serve, *others, **options: serve(*others, **options),
    }
    class Reloaders:
        @staticmethod
        def find_spec(name, path=None, target=None):
            if name not in in_this_process: return None
            spec = importlib.machinery.PathFinder.find_spec(name, path, target)
            if spec:
                load = spec.loader.exec_module
                def exec_module(module):
                    load(module)
                    module.run_with_reloader = in_this_process[name]
                spec.loader.exec_module = exec_module
            return spec
    sys.meta_path.insert(0, Reloaders)

debug.take(given['places'])
