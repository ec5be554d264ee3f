#!/usr/bin/env python3
"""Publishes the last inspection, and the task plan where there is one."""
import json
import os
from datetime import datetime
from pathlib import Path

import rclpy
from rclpy.executors import ExternalShutdownException
from rclpy.node import Node
from rclpy.time import Time
from std_msgs.msg import String

try:
    from qav_robotics_er_interfaces.msg import InspectionResult, SafetyStatus, TaskPlan

    IS_TYPED = True
except ImportError:
    # The interfaces are not built: everything goes out as text.
    IS_TYPED = False

PLANT = "{{plant}}"
PLAYBOOK = "{{playbook}}"
SCHEMA_VERSION = "1.1"
# What was found when this project was made; newer files take its place.
BUILT_IN_RESULT = json.loads("{{envelopeJson}}")
BUILT_IN_PLAN = json.loads("{{planJson}}")

TOPICS = "/qav/robotics_er/"


def compact(value):
    return json.dumps(value, separators=(",", ":"))


def as_dict(value):
    return value if isinstance(value, dict) else {}


def as_list(value):
    return value if isinstance(value, list) else []


def as_count(value, default):
    try:
        return min(max(int(value), 0), 2**32 - 1) or default
    except (TypeError, ValueError, OverflowError):
        return default


def candidates(name, *given):
    """Where a file may lie: the given places, then the data folders around this file, nearest first."""
    paths = [Path(path.strip()) for path in given if path.strip()]
    for folder in Path(__file__).resolve().parents:
        paths.append(folder / "data" / name)
        if folder.name == "ros2_ws":
            paths.append(folder.parent / "data" / name)
    return list(dict.fromkeys(path.resolve() for path in paths))


class InspectionPublisher(Node):
    def __init__(self):
        super().__init__("qav_robotics_er_publisher")
        self.declare_parameter("result_path", "")
        self.declare_parameter("rate_hz", 1.0)
        self.text_topics = {
            name: self.create_publisher(String, TOPICS + name, 10) for name in ("inspection", "task_plan")
        }
        self.safety = self.create_publisher(SafetyStatus if IS_TYPED else String, TOPICS + "safety", 10)
        if IS_TYPED:
            self.typed_inspection = self.create_publisher(InspectionResult, TOPICS + "inspection_typed", 10)
            self.typed_plan = self.create_publisher(TaskPlan, TOPICS + "task_plan_typed", 10)

        self.payload = self.load_result()
        self.plan = self.load_plan()
        rate = float(self.get_parameter("rate_hz").value)
        self.timer = self.create_timer(1.0 / max(0.1, rate), self.tick)
        playbook = self.payload.get("playbook") or PLAYBOOK
        self.get_logger().info(
            f"Publishing inspections of {PLANT}: typed messages {'on' if IS_TYPED else 'off'}, "
            f"playbook {playbook}, plan {'yes' if self.plan else 'no'}"
        )

    def load_result(self):
        given = str(self.get_parameter("result_path").value or "")
        paths = candidates("result.json", given, os.environ.get("QAV_ROBOTICS_ER_RESULT", ""))
        payload = dict(self.first_object(paths, "Could not read %s: %s") or BUILT_IN_RESULT)
        payload.setdefault("schema_version", SCHEMA_VERSION)
        payload["plant_name"] = payload.get("plant_name") or PLANT
        return payload

    def load_plan(self):
        if BUILT_IN_PLAN:
            return BUILT_IN_PLAN
        paths = candidates("task_plan.json", os.environ.get("QAV_ROBOTICS_ER_TASK_PLAN", ""))
        return self.first_object(paths, "Could not read plan %s: %s")

    def first_object(self, paths, warning):
        for path in paths:
            try:
                found = json.loads(path.read_text(encoding="utf-8")) if path.is_file() else None
            except (OSError, ValueError, RecursionError) as error:
                self.get_logger().warning(warning % (path, error))
                continue
            if isinstance(found, dict):
                return found
        return None

    def tick(self):
        raw = compact(self.payload)
        self.text_topics["inspection"].publish(String(data=raw))
        if self.plan:
            self.publish_plan()

        safety = as_dict(self.payload.get("safety"))
        strip = {
            "plant_name": str(self.payload["plant_name"]),
            "status": str(safety.get("status") or "watch"),
            "hazards": [str(hazard) for hazard in as_list(safety.get("hazards"))],
            "summary": str(self.payload.get("summary") or ""),
        }
        if not IS_TYPED:
            self.safety.publish(String(data=compact(strip)))
            return
        inspection = InspectionResult(
            schema_version=str(self.payload.get("schema_version") or SCHEMA_VERSION),
            plant_name=strip["plant_name"],
            playbook=str(self.payload.get("playbook") or PLAYBOOK),
            model=str(self.payload.get("model") or ""),
            summary=strip["summary"],
            safety_status=strip["status"],
            hazards=strip["hazards"],
            frame_count=as_count(self.payload.get("frame_count"), 1),
            readings_json=compact(self.payload.get("readings") or []),
            objects_json=compact(self.payload.get("objects") or []),
            raw_json=raw,
        )
        inspection.header.stamp = self.inspected_at()
        self.typed_inspection.publish(inspection)
        self.safety.publish(SafetyStatus(header=inspection.header, **strip))

    def inspected_at(self):
        """An old verdict must not pass for a fresh one. The present where the result does not say when it was found."""
        given = self.payload.get("inspected_at") or self.payload.get("captured_at")
        try:
            seconds = datetime.fromisoformat(str(given).replace("Z", "+00:00")).timestamp()
            return Time(seconds=seconds).to_msg()
        except (ValueError, OverflowError):
            return self.get_clock().now().to_msg()

    def publish_plan(self):
        plan = self.plan
        raw = compact(plan)
        self.text_topics["task_plan"].publish(String(data=raw))
        if not IS_TYPED:
            return
        message = TaskPlan(
            schema_version=str(plan.get("schema_version") or "1.0"),
            plant_name=str(plan.get("plant_name") or PLANT),
            goal=str(plan.get("goal") or ""),
            summary=str(plan.get("summary") or ""),
            safety_status=str(as_dict(plan.get("safety")).get("status") or "watch"),
            constraints=[str(constraint) for constraint in as_list(plan.get("constraints"))],
            step_count=len(as_list(plan.get("steps"))),
            steps_json=compact(plan.get("steps") or []),
            raw_json=raw,
            execution="not_included",
        )
        message.header.stamp = self.get_clock().now().to_msg()
        self.typed_plan.publish(message)


def main(args=None):
    rclpy.init(args=args)
    node = InspectionPublisher()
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
