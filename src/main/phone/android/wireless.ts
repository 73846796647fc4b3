import { setTimeout as pause } from 'node:timers/promises'
import { type AndroidPrefs, PhoneError, PhoneStepError } from '../driver.ts'
import type { Adb } from './adb.ts'
import { ADB_PORT, BLUETOOTH_ADDRESS } from './addresses.ts'
import { wifiAddress } from './answers.ts'

const ADDRESS_MS = 8000
const SWITCH_MS = 15_000
/** After the picture's end the phone gets back its own setting for "stay awake while charging". */
const RESTORE_MS = 1000
/** The phone starts its adb anew. */
const RESTART_MS = 1500

interface WirelessDeps {
  adb: Adb
  /** The same phone by cable, which the switch needs. */
  usb: Adb | undefined
  /** The phone is reached over the network already. */
  connected: boolean
  prefs(): AndroidPrefs
  savePrefs(prefs: AndroidPrefs): void
  disconnect(): Promise<void>
  onConnected(serial: string): void
}

/** Makes the phone listen in its Wi-Fi network. Answers what the user should know. */
export async function switchToWifi({ adb, usb, connected, ...deps }: WirelessDeps): Promise<string> {
  const ip = wifiAddress(await adb.ask(['ip', '-f', 'inet', 'addr', 'show', 'wlan0'], { timeoutMs: ADDRESS_MS }))
  if (!usb) {
    deps.savePrefs({ ...deps.prefs(), wireless: true, ...(ip && { ip }) })
    if (connected) return 'Телефон уже подключён без провода'
    return 'Подключите телефон кабелем один раз или используйте «Сопряжение по коду» (Android 11+)'
  }
  if (!ip) throw new PhoneStepError('Телефон не в Wi-Fi: подключите его к той же сети, что и компьютер, и повторите')

  const serial = `${ip}:${ADB_PORT}`
  // The switch ends all that adb runs on the phone, also what would restore that setting.
  await deps.disconnect()
  await pause(RESTORE_MS)
  await usb.run(['tcpip', String(ADB_PORT)], { timeoutMs: SWITCH_MS })
  await pause(RESTART_MS)
  const answer = await usb.run(['connect', serial], { timeoutMs: SWITCH_MS })
  if (!/connected to/i.test(answer.stdout)) {
    throw new PhoneError('adb_connect', `не подключился по Wi-Fi: ${answer.stdout.trim() || answer.stderr.trim()}`)
  }
  deps.onConnected(serial)
  deps.savePrefs({ ...deps.prefs(), wireless: true, ip, port: ADB_PORT })
  return `Готово: телефон доступен по Wi-Fi (${serial}), кабель можно отключить. Через Bluetooth: включите на телефоне «Bluetooth-модем», подключите к нему компьютер — адрес ${BLUETOOTH_ADDRESS} проверяется сам`
}
