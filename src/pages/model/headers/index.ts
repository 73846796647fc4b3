export { Gauges } from './gauges.tsx'
export { ScreenHeader } from './screen-header.tsx'
