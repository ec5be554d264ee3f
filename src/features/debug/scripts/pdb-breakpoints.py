# Teaches the debugger, when it first asks, what a person expects of it; then sets the breakpoints.
own = os.path.join(os.getcwd(), '')

class Debugger(pdb.Pdb):
    # Stepping stays in the person's own code, and on its lines: at the end of a function a second step out would run away.
    # What begins may be of others, as a runner of tests is: it stands at its first line again once it has ended.
    def is_skipped_module(self, name):
        file = getattr(sys.modules.get(name), '__file__', None) or ''
        return name is not None and not self._wait_for_mainpyfile and self.is_of_others(file)
    def is_of_others(self, path): return not path.startswith(own) or 'site-packages' in path
    def user_call(self, frame, arguments): pass
    def user_return(self, frame, value):
        caller = frame.f_back
        while caller and self.is_skipped_module(caller.f_globals.get('__name__')): caller = caller.f_back
        # Behind the program stands a line of the debugger's own.
        if caller is None or caller.f_code.co_filename == '<string>' and caller.f_back.f_globals.get('__name__') == 'bdb':
            return self.set_continue()
        caller.f_trace = caller.f_trace or self.trace_dispatch
        if self.stopframe is None: self.set_step()
        else: self.set_next(caller)

    # To follow its calls makes a program twenty times slower: it runs freely until a file begins in which it may stop.
    def set_continue(self):
        super().set_continue()
        if not self.begun & self.breaks.keys(): sys.settrace(None)

    # To follow each line of a function makes that ten times slower: only one in which it may stop is worth it.
    def break_anywhere(self, frame):
        code = frame.f_code
        if code not in self.ends:
            # Older versions do not tell.
            lines = code.co_lines() if hasattr(code, 'co_lines') else [(0, 0, sys.maxsize)]
            self.ends[code] = max([line or 0 for _, _, line in lines], default=0)
        lines = self.breaks.get(self.canonic(code.co_filename), ())
        return any(code.co_firstlineno <= line <= self.ends[code] for line in lines)

    # A line that goes through a list stops once, and not for each of its items.
    def break_here(self, frame):
        is_item = frame.f_code.co_name in ('<genexpr>', '<listcomp>', '<setcomp>', '<dictcomp>')
        line = frame.f_back if is_item else None
        while line and frame.f_code not in line.f_code.co_consts: line = line.f_back
        return not (line and line.f_lineno == frame.f_lineno) and super().break_here(frame)

    # A line without code hands its breakpoint to the next one that has some.
    def take(self, places):
        self.taking = threading.get_ident()
        self.clear_all_breaks()
        for place in places:
            for line in range(place['line'], len(linecache.getlines(place['filePath'])) + 1):
                if self.checkline(place['filePath'], line):
                    self.set_break(place['filePath'], line)
                    break
        # What has begun without a breakpoint may have one now.
        frame = sys._getframe()
        while frame:
            if not frame.f_trace and self.break_anywhere(frame): frame.f_trace = self.trace_dispatch
            frame = frame.f_back
        self.taking = None
    def error(self, message):
        if self.taking != threading.get_ident(): super().error(message)

    # Servers answer in threads of their own. One of them stands at the prompt at a time, and a step stays in its thread.
    def stop_here(self, frame):
        return self.thread == threading.get_ident() and super().stop_here(frame)
    def interaction(self, *what):
        self.turn.acquire()
        # A step of another thread ends first, unless that may be waiting for this one.
        while self.thread != threading.get_ident() and time.monotonic() < self.steps_until:
            self.turn.release()
            time.sleep(0.01)
            self.turn.acquire()
        self.thread = threading.get_ident()
        try: super().interaction(*what)
        finally:
            steps = self.stoplineno != -1
            self.steps_until = time.monotonic() + 1 if steps else 0
            self.turn.release()
        # Only some versions say so when one has looked at what failed.
        if what[0] is None: self.message('Post mortem debugger finished.')

    # The program has ended once its threads have: the debugger would begin it anew beside them.
    @property
    def quitting(self): return vars(self)['quitting']
    @quitting.setter
    def quitting(self, quits):
        if quits and not self.quitting and sys.exc_info()[0] in (None, SystemExit):
            for thread in threading.enumerate():
                if thread is not threading.current_thread() and not thread.daemon: thread.join()
            self.thread = threading.get_ident()
        vars(self)['quitting'] = quits

def heed(event, about):
    if event != 'exec': return
    file = debug.canonic(about[0].co_filename)
    debug.begun.add(file)
    if file in debug.breaks: sys.settrace(debug.trace_dispatch)

# What was set while the program ran, a new thread finds in a file.
def when_written():
    try: return os.stat(given['later']).st_mtime_ns
    except OSError: return None
def begin(frame, event, argument):
    with debug.turn_to_look:
        if debug.known != when_written():
            debug.known = when_written()
            with open(given['later']) as file: debug.take(json.load(file))
    sys.settrace(debug.trace_dispatch)
    return debug.trace_dispatch(frame, event, argument)

# The program may be reading while one of its threads stands at the prompt: each gets its own lines.
class Commands:
    def __init__(self):
        self.lines, (program, self.program) = queue.Queue(), os.pipe()
        self.all = open(os.dup(0), 'rb', buffering=0)
        os.dup2(program, 0)
        _thread.start_new_thread(self.sort, ())
    def sort(self):
        for line in self.all:
            if line.startswith(given['mark'].encode()): self.lines.put(line.decode()[len(given['mark']):])
            else: os.write(self.program, line)
        os.close(self.program)
        self.lines.put('')
    # The debugger puts this in the place of the program's own input while it answers.
    def readline(self, *size):
        return self.lines.get() if debug.thread == threading.get_ident() else sys.__stdin__.readline(*size)
    def __getattr__(self, name): return getattr(sys.__stdin__, name)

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

# Where the program itself calls for a debugger, another one would wait for answers that nobody gives.
def set_trace(self, frame=None, **how):
    # This here is none of its lines.
    sys.settrace(None)
    with debug.turn: debug.thread = threading.get_ident()
    first = debug.botframe
    pdb.bdb.Bdb.set_trace(debug, frame or sys._getframe().f_back)
    debug.botframe = first

if type(debug) is pdb.Pdb:
    pdb.Pdb.set_trace = set_trace
    debug.__class__, debug.skip = Debugger, ['']
    debug.use_rawinput, debug.stdin = False, Commands()
    # Tests catch what a program says: what the debugger says then would wait among it.
    debug.stdout = open(os.dup(1), 'w', buffering=1, encoding=sys.stdout.encoding, errors='backslashreplace')
    debug.thread, debug.turn, debug.steps_until = threading.get_ident(), threading.RLock(), 0
    debug.ends = {}
    debug.known, debug.turn_to_look = when_written(), threading.Lock()
    debug.begun = {debug.canonic(debug.curframe.f_code.co_filename)}
    # From Python 3.14 on it follows nothing but the lines where it stops.
    if sys.gettrace(): sys.addaudithook(heed)
    threading.settrace(begin)
    sys.meta_path.insert(0, Reloaders)
debug.take(given['places'])
