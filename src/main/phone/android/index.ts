export { AndroidPhone } from './android-phone.ts'
export { parseAdbDevices } from './answers.ts'
