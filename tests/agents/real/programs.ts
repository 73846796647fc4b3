import { resolve } from 'node:path'

/** Where `npm run test:agents` installs the programs. */
export const PROGRAMS = resolve('node_modules/.cache/agents/node_modules/.bin')
