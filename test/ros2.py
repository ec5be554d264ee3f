"""Runs a node of the ROS 2 pack without ROS 2:

    python3 ros2.py NODE.py '{"texts": ["…"], "messages": "FOLDER/msg", "parameters": {}}'

Each timer ticks once, each subscription gets the texts. Messages are as strict as the real ones; without `messages` the
interfaces are not built. At the end it prints what was published, logged and timed.
"""
import json
import re
import runpy
import sys
from pathlib import Path
from types import ModuleType, SimpleNamespace

options = json.loads(sys.argv[2])
said = {"published": [], "stamps": [], "log": [], "periods": []}
callbacks = []


def module(name, **content):
    made = ModuleType(name)
    made.__dict__.update(content)
    sys.modules[name] = made


class Header:
    def __init__(self):
        self.stamp = None


CHECKS = {
    "string": lambda value: isinstance(value, str) and value.encode("utf-8") is not None,
    "string[]": lambda value: isinstance(value, list) and all(isinstance(text, str) for text in value),
    "uint32": lambda value: type(value) is int and 0 <= value < 2**32,
    "std_msgs/Header": lambda value: isinstance(value, Header),
}


def message_class(text):
    fields = {name: kind for kind, name in re.findall(r"^([\w/\[\]]+) (\w+)$", text, re.MULTILINE)}

    class Message:
        def __init__(self, **given):
            self.fields = dict(given)
            if "header" in fields:
                self.fields.setdefault("header", Header())
            for name, value in self.fields.items():
                assert CHECKS[fields[name]](value), f"{name} is no {fields[name]}: {value!r}"

        def __getattr__(self, name):
            return self.fields[name]

    return Message


class Node:
    def __init__(self, name):
        self.parameters = {}

    def declare_parameter(self, name, value):
        self.parameters[name] = options.get("parameters", {}).get(name, value)

    def get_parameter(self, name):
        return SimpleNamespace(value=self.parameters[name])

    def create_publisher(self, kind, topic, depth):
        def publish(message):
            assert isinstance(message, kind)
            shown = {name: value for name, value in message.fields.items() if name != "header"}
            said["published"].append([topic, shown])
            if "header" in message.fields:
                said["stamps"].append(message.fields["header"].stamp)

        return SimpleNamespace(publish=publish)

    def create_subscription(self, kind, topic, callback, depth):
        callbacks.extend(lambda text=text: callback(kind(data=text)) for text in options.get("texts", []))

    def create_timer(self, period, callback):
        said["periods"].append(period)
        callbacks.append(callback)

    def get_logger(self):
        log = lambda text: said["log"].append(text)
        return SimpleNamespace(info=log, warning=log, error=log)

    def get_clock(self):
        return SimpleNamespace(now=lambda: SimpleNamespace(nanoseconds=5 * 10**9, to_msg=lambda: "now"))

    def destroy_node(self):
        pass


def spin(node):
    for callback in callbacks:
        callback()


class ExternalShutdownException(Exception):
    pass


module("rclpy", init=lambda args: None, spin=spin, ok=lambda: True, shutdown=lambda: None)
module("rclpy.node", Node=Node)
module("rclpy.time", Time=lambda seconds: SimpleNamespace(to_msg=lambda: seconds))
module("rclpy.executors", ExternalShutdownException=ExternalShutdownException)
module("std_msgs")
module("std_msgs.msg", String=message_class("string data"))
if options.get("messages"):
    classes = {path.stem: message_class(path.read_text()) for path in Path(options["messages"]).glob("*.msg")}
    module("qav_robotics_er_interfaces")
    module("qav_robotics_er_interfaces.msg", **classes)

# As it is once the package is installed.
sys.path.insert(0, str(Path(sys.argv[1]).parents[1]))
runpy.run_path(sys.argv[1], run_name="__main__")
print(json.dumps(said))
