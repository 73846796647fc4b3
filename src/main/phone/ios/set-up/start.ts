import { ABSENT, PhoneStepError } from '../../driver.ts'
import { ensureImage } from './developer-image.ts'
import { findWda, runWda } from './runner.ts'
import type { SetUp } from './set-up.ts'
import { ensureTunnel } from './tunnel.ts'

const PAIR_MS = 90_000
const DEVELOPER_MODE_MS = 20_000

async function trustedVersion({ deviceInfo, goIos }: SetUp): Promise<string> {
  const known = await deviceInfo()
  if (known) return known
  await goIos.ios(['pair'], PAIR_MS)
  const version = await deviceInfo()
  if (version) return version
  throw new PhoneStepError('Разблокируйте iPhone и нажмите «Доверять этому компьютеру», затем введите код-пароль')
}

async function requireDeveloperMode({ goIos }: SetUp): Promise<void> {
  const { out } = await goIos.ios(['devmode', 'get'], DEVELOPER_MODE_MS)
  if (out.find((each) => 'DeveloperModeEnabled' in each)?.DeveloperModeEnabled !== false) return
  // The switch appears in the phone's settings only after this.
  await goIos.ios(['devmode', 'reveal'], DEVELOPER_MODE_MS)
  const where = 'Настройки → Конфиденциальность и безопасность → Режим разработчика → Вкл'
  throw new PhoneStepError(
    `Включите на iPhone «Режим разработчика»: ${where}, телефон перезагрузится, затем нажмите «Повторить»`,
  )
}

/** From a phone on the cable to a running WebDriverAgent. */
export async function startWda(phone: SetUp): Promise<void> {
  if (!(await phone.reach.muxEntry())) {
    throw new PhoneStepError(
      phone.prefs().wireless
        ? 'Управление на телефоне не запущено, а по кабелю его не видно. Подключите iPhone кабелем один раз — дальше можно без провода'
        : 'Подключите iPhone кабелем и разблокируйте его',
      ABSENT,
    )
  }
  phone.stage('готовлю go-ios')
  await phone.tools.ensure('go-ios')
  phone.stage('проверяю доверие к компьютеру')
  const major = Number.parseInt(await trustedVersion(phone), 10) || 0
  if (major >= 16) await requireDeveloperMode(phone)
  if (major >= 17) await ensureTunnel(phone)
  await ensureImage(phone)
  await runWda(phone, await findWda(phone))
}
