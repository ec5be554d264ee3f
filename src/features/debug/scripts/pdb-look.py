# What fails in a library shows where the person's own code has called it. A module that fails as it is imported is none any more.
if debug.is_of_others(debug.curframe.f_code.co_filename):
    for index in range(debug.curindex, -1, -1):
        if not debug.is_of_others(debug.stack[index][0].f_code.co_filename):
            debug.curindex, debug.curframe = index, debug.stack[index][0]
            if 'curframe_locals' in vars(debug): debug.curframe_locals = debug.curframe.f_locals
            break
import time
at = debug.curframe
known = getattr(debug, 'curframe_locals', None)
if known is None: known = at.f_locals
# Only as far as it shows: a list of all that was measured would hold up each step for a second.
def text(value, most=2000, depth=0):
    kind = type(value)
    if kind is str: return repr(value[:most])
    if kind not in (list, tuple, set, dict) or not value or depth > 50: return repr(value)
    begin, end = ('[', ']') if kind is list else ('(', ',)' if len(value) == 1 else ')') if kind is tuple else ('{', '}')
    parts, length = [], 0
    for one in value:
        part = text(one, most - length, depth + 1)
        if kind is dict: part += ': ' + text(value[one], most - length - len(part), depth + 1)
        parts.append(part)
        length += len(part) + 2
        if length > most: break
    return begin + ', '.join(parts) + end
def show(name, read, text=text):
    try: return {'name': name, 'value': text(read())[:2000]}
    except BaseException as error: return {'name': name, 'isError': True, 'value': type(error).__name__ + ': ' + str(error)}
# What is handed on from call to call may take long to tell of itself.
texts = {}
def once(value):
    if id(value) not in texts: texts[id(value)] = text(value)
    return texts[id(value)]
def all_of(known): return [show(name, lambda: value, once) for name, value in list(known.items())[:200] if name[:2] != '__' and name[:1] != '.']
frames = [{'name': frame.f_code.co_name, 'path': frame.f_code.co_filename, 'line': line, 'frame': frame}
    for frame, line in reversed(debug.stack[:debug.curindex + 1])
    if frame.f_globals.get('__name__') not in ('bdb', 'pdb', 'runpy')]
# Who looks for what has led here goes through the callers. The next step does not wait for all of them.
begin = time.monotonic()
for index, one in enumerate(frames):
    frame = one.pop('frame')
    if 0 < index < 15 and time.monotonic() - begin < 0.25: one['variables'] = all_of(frame.f_locals)
watches = [show(name, lambda: eval(name, at.f_globals, known)) for name in given]
answer = {'frames': frames, 'variables': all_of(known), 'watches': watches}
