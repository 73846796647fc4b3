import { PhoneError } from '../driver.ts'
import { pause } from './pause.ts'
import { type Adb, saysConnected } from './scan-android.ts'

const PAIR_MS = 30_000
const CONNECT_MS = 15_000
/** A phone that has just been paired announces itself to adb. */
const ANNOUNCE_MS = 2500
const REASON_LENGTH = 200

const PAIRED =
  'Телефон сопряжён. Если он не появился в списке, введите порт из строки «IP-адрес и порт» экрана беспроводной отладки'

export interface Pairing {
  hostPort: string
  code: string
  /** Empty for a phone that announces itself. */
  connectPort: string
}

/** Makes adb known to an Android phone without a cable, by the code that the phone shows. */
export async function pairAndroid(adb: Adb, { hostPort, code, connectPort }: Pairing): Promise<string> {
  const path = await adb.ensure()
  const paired = await adb.run(path, ['pair', hostPort, code], PAIR_MS)
  if (!/success/i.test(paired.stdout)) {
    const reason = `${paired.stdout}${paired.stderr}`.trim().slice(0, REASON_LENGTH)
    throw new PhoneError('pair', `сопряжение не удалось: ${reason}`)
  }
  if (connectPort) {
    const [host] = hostPort.split(':')
    const connected = await adb.run(path, ['connect', `${host}:${connectPort}`], CONNECT_MS)
    if (!saysConnected(connected)) {
      throw new PhoneError('adb_connect', connected.stdout.trim() || connected.stderr.trim())
    }
  } else await pause(ANNOUNCE_MS)
  return PAIRED
}
