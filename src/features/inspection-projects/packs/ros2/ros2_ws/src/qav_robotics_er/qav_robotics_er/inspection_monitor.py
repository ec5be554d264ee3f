#!/usr/bin/env python3
"""Reads the inspections aloud, in the log."""
import json

from rclpy.node import Node
from std_msgs.msg import String

from qav_robotics_er.shared import object_in, run

TOPIC = "/qav/robotics_er/inspection"
MOST_LINES = 5


class InspectionMonitor(Node):
    def __init__(self):
        super().__init__("qav_robotics_er_monitor")
        self.create_subscription(String, TOPIC, self.hear, 10)
        self.get_logger().info("Monitor listening on " + TOPIC)

    def hear(self, message):
        result = object_in(message, self, "Bad JSON")
        if result is None:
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
    run(InspectionMonitor, args)


if __name__ == "__main__":
    main()
