#!/usr/bin/env python3
"""Reads the inspections aloud, in the log."""
import json

import rclpy
from rclpy.executors import ExternalShutdownException
from rclpy.node import Node
from std_msgs.msg import String

TOPIC = "/qav/robotics_er/inspection"
MOST_LINES = 5


class InspectionMonitor(Node):
    def __init__(self):
        super().__init__("qav_robotics_er_monitor")
        self.create_subscription(String, TOPIC, self.hear, 10)
        self.get_logger().info("Monitor listening on " + TOPIC)

    def hear(self, message):
        try:
            result = json.loads(message.data)
            if not isinstance(result, dict):
                raise ValueError("no object")
        except ValueError:
            self.get_logger().error("Bad JSON")
            return
        readings, objects = (
            result.get(name) if isinstance(result.get(name), list) else [] for name in ("readings", "objects")
        )
        safety = result.get("safety")
        status = safety.get("status") if isinstance(safety, dict) else None
        self.get_logger().info(
            "plant=%s schema=%s readings=%s objects=%s safety=%s"
            % (result.get("plant_name"), result.get("schema_version"), len(readings), len(objects), status)
        )
        for kind, found in (("reading", readings), ("object", objects)):
            for one in found[:MOST_LINES]:
                self.get_logger().info("  %s: %s" % (kind, json.dumps(one, separators=(",", ":"))))


def main(args=None):
    rclpy.init(args=args)
    node = InspectionMonitor()
    try:
        rclpy.spin(node)
    except (KeyboardInterrupt, ExternalShutdownException):
        pass
    finally:
        node.destroy_node()
        if rclpy.ok():
            rclpy.shutdown()


if __name__ == "__main__":
    main()
