import type { Subsystem } from '#main/base/subsystem'

/** Puts a folder without git under it, so that tasks can work on copies. Loaded when a page first asks. */
export const createProjectSetup = () =>
  ({
    requests: {
      'projectSetup:inspect': async (root) => (await import('./inspect.ts')).inspectProjectSetup(root),
      'projectSetup:initialize': async (input) => (await import('./initialize.ts')).initializeProject(input),
    },
  }) satisfies Subsystem
