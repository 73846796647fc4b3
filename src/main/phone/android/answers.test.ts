import { expect, test } from 'vitest'
import { isPackage, packageInFront, parseAdbDevices, phoneFacts, screenSize, uiDump, wifiAddress } from './answers.ts'

test('the list of phones, also when it tells that the server starts', () => {
  const rows = [
    '* daemon not running; starting now at tcp:5037',
    'List of devices attached',
    '* daemon started successfully',
    'R58M   device usb:1-2 product:a51 model:SM_A515F transport_id:1',
    '192.168.1.5:5555 offline',
    'adb-R58M-x._adb-tls-connect._tcp device',
    'adb-R58M-x (2)._adb-tls-connect._tcp device product:a51 model:SM_A515F',
    '',
  ]
  expect(parseAdbDevices(rows.join('\r\n'))).toEqual([
    { serial: 'R58M', state: 'device', model: 'SM_A515F', tcp: false },
    { serial: '192.168.1.5:5555', state: 'offline', tcp: true },
    { serial: 'adb-R58M-x._adb-tls-connect._tcp', state: 'device', tcp: true },
    { serial: 'adb-R58M-x (2)._adb-tls-connect._tcp', state: 'device', model: 'SM_A515F', tcp: true },
  ])
  expect(parseAdbDevices('List of devices attached\n\n')).toEqual([])
})

test.each([
  ['[persist.sys.device_name]: [Мой]\r\n[ro.product.brand]: [Acme]', 'Мой'],
  ['[persist.sys.device_name]: []\n[ro.product.marketname]: [Nine]', 'Nine'],
  ['[ro.product.brand]: [Acme]\n[ro.product.model]: [A 1]', 'Acme A 1'],
  ['[ro.product.model]: [A 1]', 'A 1'],
  ['', 'Android'],
])('the name of a phone from %j', (properties, name) => {
  expect(phoneFacts(properties).name).toBe(name)
})

test('the size that the user set wins', () => {
  expect(screenSize('Physical size: 1080x2400\nOverride size: 720x1600')).toEqual({ w: 720, h: 1600 })
  expect(screenSize('Physical size: 1080x2400')).toEqual({ w: 1080, h: 2400 })
  expect(screenSize('error')).toBeUndefined()
})

test.each([
  ['  mCurrentFocus=Window{5f1 u0 com.a.b/com.a.b.Main}\n  mFocusedApp=ActivityRecord{1 u0 com.c/.X t9}', 'com.a.b'],
  ['  mCurrentFocus=null\n  mFocusedApp=ActivityRecord{1 u0 com.c.d/.X t9}', 'com.c.d'],
  ['  mCurrentFocus=Window{5f1 u0 NotificationShade}', ''],
])('the app in front of %j', (windows, app) => {
  expect(packageInFront(windows)).toBe(app)
})

test('addresses, dumps and packages among other words', () => {
  expect(wifiAddress('34: wlan0: <UP>\n    inet 192.168.1.7/24 brd 192.168.1.255')).toBe('192.168.1.7')
  expect(wifiAddress('Device "wlan0" does not exist.')).toBeUndefined()
  expect(uiDump('noise <?xml ?><hierarchy></hierarchy>UI hierchary dumped to')).toBe('<?xml ?><hierarchy></hierarchy>')
  expect(uiDump('ERROR: could not get idle state.')).toBeUndefined()
  expect(['com.a_1.B', 'telegram', 'com.a; id', 'com..a', '1.a'].filter(isPackage)).toEqual(['com.a_1.B'])
})
