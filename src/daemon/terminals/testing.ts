import { tmpdir } from 'node:os'
import type { PtySpawnSpec } from './spec.ts'

/** A pane in which the shell runs a command. */
export const spec = (command: string): PtySpawnSpec => ({
  paneId: 't1',
  profile: 'default',
  file: '/bin/sh',
  args: ['-c', command],
  agentCommand: null,
  cols: 80,
  rows: 24,
  cwd: tmpdir(),
  env: { PATH: process.env.PATH! },
  tryConptyDll: false,
  launchCmd: null,
  missingDirNote: null,
})
