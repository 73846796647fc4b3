export { clamp, twoDigits } from './numbers.ts'
