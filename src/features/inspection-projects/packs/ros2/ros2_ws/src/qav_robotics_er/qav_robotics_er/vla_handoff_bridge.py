#!/usr/bin/env python3
"""Names the steps of a task plan that a robot has to do. A partner's system plans and executes the motion."""
import json

import rclpy
from rclpy.executors import ExternalShutdownException
from rclpy.node import Node
from std_msgs.msg import String

PLANT = "{{plant}}"
INTENT_TOPIC = "/qav/robotics_er/vla_intent"
STEP_FIELDS = ("id", "title", "description", "success_criteria")


def is_for_robot(step):
    if not isinstance(step, dict):
        return False
    return bool(step.get("requires_robot")) or str(step.get("action")).lower() == "robot_handoff"


def intent_of(plan):
    """None when no step needs a robot."""
    if plan.get("vla_handoff"):
        return plan["vla_handoff"]
    steps = plan.get("steps")
    robot_steps = [step for step in steps if is_for_robot(step)] if isinstance(steps, list) else []
    if not robot_steps:
        return None
    return {
        "schema_version": "1.0",
        "kind": "vla_handoff_intent",
        "execution": "partner_vla_required",
        "reasoning_model": "gemini-dadazere-zi-2-preview",
        "plant_name": plan.get("plant_name") or "",
        "goal": plan.get("goal") or "",
        "summary": plan.get("summary") or "",
        "safety": plan.get("safety") or {},
        "robot_steps": [{field: str(step.get(field) or "") for field in STEP_FIELDS} for step in robot_steps],
        "robot_step_count": len(robot_steps),
        "note": "QAV ER 2 intent — partner VLA executes motion.",
        "ros2_topic": INTENT_TOPIC,
    }


class VlaHandoffBridge(Node):
    def __init__(self):
        super().__init__("qav_robotics_er_vla_handoff")
        self.intents = self.create_publisher(String, INTENT_TOPIC, 10)
        self.create_subscription(String, "/qav/robotics_er/task_plan", self.hear, 10)
        self.get_logger().info(f"VLA handoff bridge ready for {PLANT}")

    def hear(self, message):
        try:
            plan = json.loads(message.data)
            if not isinstance(plan, dict):
                raise ValueError("no object")
        except ValueError:
            self.get_logger().error("Invalid task_plan JSON")
            return
        intent = intent_of(plan)
        if not intent:
            self.get_logger().info("Task plan has no robot steps — skip VLA intent")
            return
        self.intents.publish(String(data=json.dumps(intent, separators=(",", ":"))))
        count = intent.get("robot_step_count", "?") if isinstance(intent, dict) else "?"
        self.get_logger().info("Published VLA intent (%s robot step(s))" % count)


def main(args=None):
    rclpy.init(args=args)
    node = VlaHandoffBridge()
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
