from setuptools import setup

PACKAGE = "qav_robotics_er"
PLANT = "{{plant}}"
NODES = ["inspection_publisher", "inspection_bridge", "inspection_monitor", "vla_handoff_bridge"]

setup(
    name=PACKAGE,
    version="0.1.1",
    packages=[PACKAGE],
    data_files=[
        ("share/ament_index/resource_index/packages", ["resource/" + PACKAGE]),
        ("share/" + PACKAGE, ["package.xml"]),
        ("share/" + PACKAGE + "/launch", ["launch/inspection.launch.py"]),
    ],
    install_requires=["setuptools"],
    zip_safe=True,
    maintainer=PLANT,
    maintainer_email="maintainer@example.com",
    description="Publish " + PLANT + " inspection JSON on ROS 2",
    license="Apache-2.0",
    entry_points={
        "console_scripts": [node + " = " + PACKAGE + "." + node + ":main" for node in NODES],
    },
)
