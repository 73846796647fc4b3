export { createStored, type Stored } from './subsystem.ts'
