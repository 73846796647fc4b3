export { createSignIn } from './subsystem.ts'
