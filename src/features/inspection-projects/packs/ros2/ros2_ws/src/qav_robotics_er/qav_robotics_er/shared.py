"""What the nodes of this package have in common."""
import json

import rclpy
from rclpy.executors import ExternalShutdownException


def object_in(message, node, problem):
    """The JSON object that a message holds. For anything else None, and the problem in the node's log."""
    try:
        found = json.loads(message.data)
    except ValueError:
        found = None
    if isinstance(found, dict):
        return found
    node.get_logger().error(problem)
    return None


def run(node_class, args):
    """Runs a node until somebody ends it."""
    rclpy.init(args=args)
    node = node_class()
    try:
        rclpy.spin(node)
    except (KeyboardInterrupt, ExternalShutdownException):
        pass
    finally:
        node.destroy_node()
        if rclpy.ok():
            rclpy.shutdown()
