export { IosPhone } from './iphone.ts'
export { usbmuxAlive, usbmuxDevices } from './usbmux.ts'
