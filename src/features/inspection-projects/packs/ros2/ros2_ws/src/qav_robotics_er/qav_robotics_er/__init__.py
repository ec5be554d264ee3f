# -*- coding: utf-8 -*-
# {{plant}} ROS 2 inspection package
