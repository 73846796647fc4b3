/** The task's state does not allow it. Nothing was begun, whatever else the task has written down meanwhile. */
export class TaskRefusal extends Error {}
