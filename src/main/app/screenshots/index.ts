export { createScreenshots } from './subsystem.ts'
