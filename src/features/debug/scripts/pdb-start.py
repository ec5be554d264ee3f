# Begins the debugger without what the folder has for it: commands in a ".pdbrc", and modules named like some of Python's own.
import sys
before = set(sys.modules)
import _thread, functools, importlib.machinery, json, linecache, os, pdb, queue, threading, time

pdb.Pdb.__init__ = functools.partialmethod(pdb.Pdb.__init__, readrc=False)
pdb.Pdb.modules = {name: value for name, value in globals().items() if type(value) is type(sys)}

# The program may mean its own by such a name.
place = os.path.dirname(os.path.realpath(sys.argv[1]))
for name in set(sys.modules) - before:
    path = os.path.join(place, name.partition('.')[0])
    if os.path.exists(path + '.py') or os.path.exists(os.path.join(path, '__init__.py')): del sys.modules[name]

pdb.main()
