export { birthPane } from './flow/birth.ts'
export { commandOf } from './flow/command.ts'
export { arc, bez, type Curve, easeInOut, easeOut, lerp, type Point } from './flow/curve.ts'
export { center, inputLine, paneElement, TARGET_WAIT_MS, visible } from './flow/targets.ts'
