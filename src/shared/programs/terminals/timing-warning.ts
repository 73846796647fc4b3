/**
 * xterm.js warns on the console, whatever its log level, when a task for idle time took long. On a busy machine that
 * is hundreds of lines, and nobody can do anything about them.
 */
export const isTimingWarning = (text: unknown): boolean =>
  typeof text === 'string' && text.startsWith('task queue exceeded allotted deadline')
