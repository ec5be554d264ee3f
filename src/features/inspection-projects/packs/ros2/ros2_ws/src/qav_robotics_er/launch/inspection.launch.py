"""Starts the publisher, the bridge, the monitor and the hand-off."""
from launch import LaunchDescription
from launch_ros.actions import Node

NODES = {
    "inspection_publisher": "qav_robotics_er_publisher",
    "inspection_bridge": "qav_robotics_er_bridge",
    "inspection_monitor": "qav_robotics_er_monitor",
    "vla_handoff_bridge": "qav_robotics_er_vla_handoff",
}
PARAMETERS = {"inspection_publisher": [{"rate_hz": 1.0}]}


def generate_launch_description():
    return LaunchDescription(
        [
            Node(
                package="qav_robotics_er",
                executable=executable,
                name=name,
                output="screen",
                parameters=PARAMETERS.get(executable, []),
            )
            for executable, name in NODES.items()
        ]
    )
