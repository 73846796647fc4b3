/**
 * Who gets what the user types while an agent program starts.
 * `starting`: nobody yet. A shell may still wait for the launch command, or the program is given a prompt.
 * `drawing`: a program, not its shell, shows something else than its input line. Texts wait; other keys are for it.
 * `asking`: the program wants an answer from him, which is no text for its input box.
 * `ready`: the program takes texts.
 * `ended`: a shell stands where the program was, and would run them.
 */
export type StartStage = 'starting' | 'drawing' | 'asking' | 'ready' | 'ended'
export const START_STAGES = ['starting', 'drawing', 'asking', 'ready', 'ended'] as const satisfies readonly StartStage[]
