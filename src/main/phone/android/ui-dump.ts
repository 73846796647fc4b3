import { PhoneError } from '../driver.ts'
import type { Adb } from './adb.ts'
import { uiDump } from './answers.ts'

const DUMP_MS = 30_000
/** For phones that can't dump to their output. */
const DUMP_FILE = '/sdcard/yelto-ui.xml'

async function byFile(adb: Adb): Promise<string | undefined> {
  // A dump that fails leaves the file of the one before.
  await adb.ask(['rm', '-f', DUMP_FILE])
  await adb.ask(['uiautomator', 'dump', DUMP_FILE], { timeoutMs: DUMP_MS })
  const dump = uiDump(await adb.ask(['cat', DUMP_FILE]))
  // Other apps may read that folder, and the screen's texts are none of their business.
  await adb.ask(['rm', '-f', DUMP_FILE])
  return dump
}

const directly = async (adb: Adb): Promise<string | undefined> =>
  uiDump((await adb.run(['exec-out', 'uiautomator', 'dump', '/dev/tty'], { timeoutMs: DUMP_MS })).stdout)

/** The interface on the phone's screen as XML. The phone refuses while the screen moves. */
export async function readUiDump(adb: Adb): Promise<string> {
  const dump = (await directly(adb)) ?? (await byFile(adb)) ?? (await directly(adb))
  if (dump) return dump
  throw new PhoneError(
    'ui_dump',
    'не удалось прочитать экран (uiautomator занят анимацией?) — попробуй ещё раз или phone_screenshot',
  )
}
