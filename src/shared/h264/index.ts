export { findSps, nalUnits } from './nal-units.ts'
export { spsSize } from './sps-size.ts'
