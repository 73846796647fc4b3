export { createTeammates, type Teammates } from './subsystem.ts'
