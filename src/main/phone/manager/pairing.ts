import { PhoneError } from '../driver.ts'
import { pause } from './pause.ts'
import { type Adb, saysConnected } from './scan-android.ts'

const PAIR_MS = 30_000
const CONNECT_MS = 15_000
/** A phone that has just been paired announces itself to adb. */
const ANNOUNCE_MS = 2500
const REASON_LENGTH = 200

const PAIRED =
  'Телефон сопряжён. Если он не появился в списке, выберите «⋯ → Android без провода» ещё раз и введите только «IP-адрес и порт» с главного экрана беспроводной отладки, без кода'
const CONNECTED = 'Телефон подключён'
const ADB_TOO_OLD =
  'adb на этом компьютере не умеет сопрягать по коду: нужна версия 30 или новее. С этой подключите телефон кабелем и выберите «⋯ → Без провода»'

export interface Pairing {
  hostPort: string
  /** Empty for a phone that is paired already. */
  code: string
  /** Empty for a phone that announces itself. */
  connectPort: string
}

/** Makes adb known to an Android phone without a cable, by the code that the phone shows. */
export async function pairAndroid(adb: Adb, { hostPort, code, connectPort }: Pairing): Promise<string> {
  const path = await adb.ensure()

  async function connect(address: string) {
    const connected = await adb.run(path, ['connect', address], CONNECT_MS)
    if (saysConnected(connected)) return
    throw new PhoneError('adb_connect', connected.stdout.trim() || connected.stderr.trim())
  }

  if (!code) {
    await connect(hostPort)
    return CONNECTED
  }
  const paired = await adb.run(path, ['pair', hostPort, code], PAIR_MS)
  if (!/success/i.test(paired.stdout)) {
    const reason = `${paired.stdout}${paired.stderr}`.trim().slice(0, REASON_LENGTH)
    // Debian and Ubuntu bring such a one.
    if (/unknown command/i.test(reason)) throw new PhoneError('pair', ADB_TOO_OLD)
    throw new PhoneError('pair', `сопряжение не удалось: ${reason}`)
  }
  if (connectPort) await connect(`${hostPort.split(':')[0]}:${connectPort}`)
  else await pause(ANNOUNCE_MS)
  return PAIRED
}
