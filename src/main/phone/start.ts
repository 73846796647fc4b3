// Loaded with the first phone pane, or with the first command of an agent.

import { yeltoPath } from '#main/base/platform'
import { platform } from '#shared/platform'
import { AndroidPhone, parseAdbDevices } from './android/index.ts'
import { IosPhone, usbmuxAlive, usbmuxDevices } from './ios/index.ts'
import { createPhoneManager, type PhoneManager, type PhonePrefs } from './manager/index.ts'
import { PhoneTools, run } from './tools/index.ts'

export function startPhones(prefs: PhonePrefs, dataDir: string): PhoneManager {
  const tools = new PhoneTools(yeltoPath('tools'))
  const address = platform.usbmuxAddress()
  return createPhoneManager({
    prefs,
    adb: {
      find: () => tools.find('adb'),
      ensure: (onPercent) => tools.ensure('adb', onPercent),
      run: (path, args, timeoutMs) => run(path, args, { timeoutMs }),
      rows: parseAdbDevices,
    },
    usbmux: {
      alive: () => usbmuxAlive(address),
      start: () => platform.startUsbmux(),
      async devices() {
        const found = await usbmuxDevices(address)
        return found.map(({ udid, conn }) => ({ udid, link: conn === 'USB' ? 'usb' : 'wifi' }))
      },
      hint: platform.iphoneDriverHint(),
    },
    createAndroid: (id, deps) => new AndroidPhone(id, { ...deps, tools }),
    createIphone: (udid, deps) => new IosPhone(udid, { ...deps, tools, dataDir, usbmux: address }),
  })
}
