# Begins the debugger without what the folder has for it: commands in a ".pdbrc", and modules named like some of Python's own.
import sys
before = set(sys.modules)
import _thread, functools, importlib.machinery, json, linecache, os, pdb, queue, reprlib, threading, time, tokenize
try: import readline
except ImportError: pass

pdb.Pdb.__init__ = functools.partialmethod(pdb.Pdb.__init__, readrc=False)
pdb.Pdb.modules = {name: value for name, value in globals().items() if type(value) is type(sys)}

# The program may mean its own by such a name.
if sys.argv[1] == '-m': place = sys.path[0] = os.getcwd()
else: place = os.path.dirname(os.path.realpath(sys.argv[1]))
own = {}
for name in set(sys.modules) - before:
    path = os.path.join(place, name.partition('.')[0])
    if os.path.exists(path + '.py') or os.path.exists(os.path.join(path, '__init__.py')): own[name] = sys.modules.pop(name)

# The debugger never does, and asks for some only while it speaks. By then the program has taken the place of these names.
def with_own(run, own=own, modules=sys.modules):
    def speak(*given, **named):
        theirs = {name: modules.pop(name) for name in own if name in modules}
        modules.update(own)
        try: return run(*given, **named)
        finally:
            for name in own: modules.pop(name, None)
            modules.update(theirs)
    return speak
for name in ['__init__', 'reset', 'set_break', 'interaction']: setattr(pdb.Pdb, name, with_own(getattr(pdb.Pdb, name)))

pdb.main()
