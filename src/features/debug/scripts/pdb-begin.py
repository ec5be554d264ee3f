# Servers answer in threads of their own. One of them stands at the prompt at a time, and a step stays in its thread.
import importlib.machinery, pdb, threading
if not hasattr(debug, 'thread'):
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
    threading.settrace(debug.trace_dispatch)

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
