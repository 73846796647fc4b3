import type { UsbmuxEndpoint } from '#shared/platform'
import type { IosPrefs, PhoneDriverDeps } from '../driver.ts'

export interface IosPhoneDeps extends PhoneDriverDeps<IosPrefs> {
  usbmux: UsbmuxEndpoint
  tools: { ensure(id: 'go-ios'): Promise<string> }
  /** The phones' data folder. */
  dataDir: string
}
