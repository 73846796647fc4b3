import { pidAlive, platform } from '#shared/platform'
import { PhoneError, PhoneStepError } from '../../driver.ts'
import { logTail, startInBackground } from '../background.ts'
import { diagnose } from './diagnosis.ts'
import type { SetUp } from './set-up.ts'

const TRIES = 75
const TRY_MS = 1000
const LOG_LINES = 40

const logName = (udid: string) => `wda-${udid.slice(-6)}`

/** The bundle id of the WebDriverAgent on the phone, whoever signed it. */
export async function findWda({ stage, goIos, prefs, savePrefs }: SetUp): Promise<string> {
  stage('ищу WebDriverAgent')
  const apps = await goIos.listApps(false).catch(() => [])
  const runner = apps.find(({ id, name }) => /webdriveragent|\.xctrunner$/i.test(id) || /webdriveragent/i.test(name))
  const saved = prefs().bundle
  const bundle = runner?.id ?? (apps.length ? undefined : saved)
  if (!bundle) {
    const what = 'На iPhone не установлен WebDriverAgent — программа, через которую компьютер нажимает на экран'
    const how = 'Установите его один раз через Sideloadly своим Apple ID'
    throw new PhoneStepError(`${what}. ${how} (подробно — кнопка «Как установить» в панели телефона)`, 'need_wda')
  }
  if (bundle !== saved) savePrefs({ ...prefs(), bundle })
  return bundle
}

/** Ends the WebDriverAgent that this profile started, and no other. */
export async function endRunner({ state, udid }: Pick<SetUp, 'state' | 'udid'>): Promise<void> {
  const { wdaPid } = await state.load()
  if (!wdaPid) return
  // The number may belong to another program by now.
  const isOurs = pidAlive(wdaPid) && (await platform.processCommandLine(wdaPid)).includes(udid)
  if (isOurs) await platform.killProcessTree(wdaPid)
  await state.change({ wdaPid: undefined })
}

async function waitWda({ wdaAlive, pause, signal }: SetUp, pid: number): Promise<'up' | 'died' | 'timeout'> {
  for (let attempt = 0; attempt < TRIES; attempt++) {
    const up = await wdaAlive(2000)
    signal.throwIfAborted()
    if (up) return 'up'
    if (!pidAlive(pid)) return 'died'
    await pause(TRY_MS, signal)
  }
  return 'timeout'
}

/** What kept WebDriverAgent from answering, and what the user can do. */
async function failure(dataDir: string, udid: string, onlyByCable: boolean): Promise<PhoneError> {
  const cause = diagnose(await logTail(dataDir, logName(udid), LOG_LINES))
  if (cause instanceof PhoneStepError || !onlyByCable) return cause
  // Some phones let nobody reach a program that listens for the cable alone.
  return new PhoneError(cause.code, `${cause.message}. Если так и дальше, выберите «Без провода» в меню панели`)
}

export async function runWda(phone: SetUp, bundle: string): Promise<void> {
  const { udid, dataDir, tools, state } = phone
  await endRunner(phone)
  const bin = await tools.ensure('go-ios')
  // WebDriverAgent asks for no password, so the network gets to see it only when the user wants that.
  const bind = phone.prefs().wireless ? 'all' : 'loopback'
  phone.stage('запускаю WebDriverAgent (до минуты)')
  const args = [
    'runwda',
    `--bundleid=${bundle}`,
    `--testrunnerbundleid=${bundle}`,
    '--xctestconfig=WebDriverAgentRunner.xctest',
    ...(bind === 'loopback' ? ['--env=USE_IP=127.0.0.1'] : []),
    `--udid=${udid}`,
  ]
  const wdaPid = await startInBackground(bin, args, dataDir, logName(udid))
  await state.change({ wdaPid, bind, startedAt: Date.now() })
  const end = await waitWda(phone, wdaPid).catch(async (cancelled) => {
    await endRunner(phone)
    throw cancelled
  })
  if (end !== 'up') throw await failure(dataDir, udid, end === 'timeout' && bind === 'loopback')
}
