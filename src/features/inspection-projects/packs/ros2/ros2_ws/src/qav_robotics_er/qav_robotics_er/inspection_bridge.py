#!/usr/bin/env python3
"""Tells a webhook of the plant what was found."""
import json
import os
from urllib.parse import quote
from urllib.request import Request, urlopen

import rclpy
from rclpy.executors import ExternalShutdownException
from rclpy.node import Node
from std_msgs.msg import String

PLANT = "{{plant}}"
TRIES = 3
TIMEOUT_S = 12


class InspectionBridge(Node):
    def __init__(self):
        super().__init__("qav_robotics_er_bridge")
        self.webhook = os.environ.get("QAV_PLANT_WEBHOOK_URL", "").strip()
        self.create_subscription(String, "/qav/robotics_er/inspection", self.hear, 10)
        self.get_logger().info(f"Bridge ready for {PLANT}, webhook {'set' if self.webhook else 'off'}")

    def hear(self, message):
        try:
            result = json.loads(message.data)
            if not isinstance(result, dict):
                raise ValueError("no object")
        except ValueError:
            self.get_logger().error("Invalid JSON on inspection topic")
            return
        plant = str(result.get("plant_name") or PLANT)
        safety = result.get("safety")
        status = (safety.get("status") if isinstance(safety, dict) else None) or "watch"
        summary = str(result.get("summary") or "")[:120]
        self.get_logger().info("[%s] status=%s summary=%s" % (plant, status, summary))
        if self.webhook:
            self.forward(plant, result)

    def forward(self, plant, result):
        now = self.get_clock().now().nanoseconds // 10**9
        body = json.dumps({"plant": plant, "ts": now, "result": result}).encode("utf-8")
        # A header carries no other letters than those of ASCII.
        headers = {"Content-Type": "application/json", "X-QAV-Plant": quote(plant, safe="", errors="replace")}
        problem = None
        for attempt in range(1, TRIES + 1):
            try:
                request = Request(self.webhook, data=body, headers=headers, method="POST")
                with urlopen(request, timeout=TIMEOUT_S) as answer:
                    self.get_logger().info("Webhook HTTP %s attempt=%s" % (answer.status, attempt))
                return
            except Exception as error:  # whatever the network or the address brings
                problem = error
                self.get_logger().warning("Webhook attempt %s failed: %s" % (attempt, error))
        self.get_logger().error("Webhook gave up: %s" % problem)


def main(args=None):
    rclpy.init(args=args)
    node = InspectionBridge()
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
