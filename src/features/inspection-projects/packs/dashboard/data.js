// `fill` replaces each placeholder together with its quotes by JSON, so the page finds objects
// here, or null for a missing plan.
window.__ROBOTICS_ER_RESULT__ = '{{result}}';
window.__ROBOTICS_ER_TASK_PLAN__ = '{{plan}}';
