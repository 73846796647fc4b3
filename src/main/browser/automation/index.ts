export { CdpDriver } from './driver.ts'
export { PageLog } from './page-log.ts'
export * from './types.ts'
