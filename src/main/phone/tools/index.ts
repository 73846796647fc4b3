export { PhoneTools } from './phone-tools.ts'
export { SCRCPY_VERSION } from './releases.ts'
export { run, runForBytes } from './run.ts'
