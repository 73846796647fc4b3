import { join } from 'node:path'
import { platform } from '#shared/platform'
import { PhoneError, PhoneStepError } from '../../driver.ts'
import { run } from '../../tools/index.ts'
import type { SetUp } from './set-up.ts'

const MOUNT_MS = 240_000
const SECOND_WAY_MS = 300_000

async function isMounted({ goIos }: SetUp): Promise<boolean> {
  const { out } = await goIos.ios(['image', 'list'])
  return out.some(({ signature }) => typeof signature === 'string' && signature !== '')
}

/** A second way for those who have the program. */
async function mountWithPymobiledevice({ udid, dataDir, signal }: SetUp): Promise<boolean> {
  const bin = await platform.locate('pymobiledevice3', { timeoutMs: 4000 })
  if (!bin) return false
  const args = ['mounter', 'auto-mount', '--udid', udid]
  return (await run(bin, args, { timeoutMs: SECOND_WAY_MS, cwd: dataDir, signal })).code === 0
}

/** Without this disk image of Apple's a phone runs no tests, and WebDriverAgent is one. */
export async function ensureImage(phone: SetUp): Promise<void> {
  if (await isMounted(phone)) return
  phone.stage('монтирую образ разработчика (нужен интернет)')
  const folder = join(phone.dataDir, 'devimages')
  const { stdout, stderr } = await phone.goIos.ios(['image', 'auto', `--basedir=${folder}`], MOUNT_MS)
  if (await isMounted(phone)) return
  if ((await mountWithPymobiledevice(phone)) && (await isMounted(phone))) return
  if (/locked/i.test(stderr + stdout)) {
    throw new PhoneStepError('Разблокируйте iPhone — без этого не смонтировать образ разработчика')
  }
  const reason = 'Не смонтирован образ разработчика (подпись Apple TSS недоступна)'
  throw new PhoneError('ddi', `${reason}. Проверьте интернет и повторите; помогает \`pip install pymobiledevice3\``)
}
