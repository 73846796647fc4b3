import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { promisify } from 'node:util'
import { downloadChecked, networkReason } from '#main/base/http'
import { guardLoopbackPort } from '#main/base/platform'
import { ownEnvironment, startProgram } from '#main/base/processes'
import { anyLocalPort } from '#main/programs/network'
import { messageOf } from '#shared/base'
import type { LocalModelState } from '#shared/browser'
import { PRIVATE_FOLDER, platform } from '#shared/platform'

/** The first start also downloads the model. */
const LOAD_MS = 600_000
/** In memory it takes more than a gigabyte. */
const IDLE_MS = 600_000
const POLL_MS = 500
const ANSWER_MS = 5000
const SHOWN_OUTPUT = 400
/** A package's file, and the digest without which nothing of it may run. */
const SOURCE = /^(https?:\/\/\S+\/([\w.+-]+))#sha256=([\da-f]{64})$/

const NO_UV = 'Для установки Vuzu нужна программа uv: https://docs.astral.sh/uv/getting-started/installation/'
const INSTALLED = 'Vuzu установлена · запуск по запросу'

const run = promisify(execFile)
const endOf = (output: string) => output.trim().slice(-SHOWN_OUTPUT)

export interface VuzuDeps {
  folder: string
  /** The address of the package; empty in a build that does not know it. */
  source: string
  /** A run needs the model. */
  busy(): boolean
  changed(): void
}

export interface ModelServer {
  /** The address of the server's OpenAI API. */
  base: string
  key: string
}

/** The maker's model for this computer, in a Python environment of its own. It is in memory only while it is used. */
export function createVuzu({ folder, source, busy, changed }: VuzuDeps) {
  const environment = join(folder, 'python')
  const program = join(environment, platform.isWindows ? 'Scripts/vuzu.exe' : 'bin/vuzu')
  /** Written last: an installation that was cut off has left a program that can't run. */
  const mark = join(folder, 'installed')
  const isInstalled = () => existsSync(mark)
  const [, address = '', file = '', digest = ''] = SOURCE.exec(source) ?? []
  const canInstall = address !== ''
  const missing: LocalModelState = { state: 'missing', message: 'Локальная модель ещё не установлена', canInstall }
  const closing = new AbortController()
  let state: LocalModelState = isInstalled() ? { state: 'installed', message: INSTALLED, canInstall } : missing
  let preparing: Promise<ModelServer> | undefined
  let server: (ModelServer & Pick<ReturnType<typeof startProgram>, 'kill' | 'exited'>) | undefined
  let idle: NodeJS.Timeout | undefined

  function become(now: LocalModelState['state'], message: string) {
    state = { state: now, message, canInstall }
    changed()
  }

  async function install() {
    become('installing', 'Устанавливаю Python и Vuzu…')
    const uv = await platform.locate('uv')
    if (!uv) throw new Error(NO_UV)
    await rm(folder, { recursive: true, force: true })
    await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })
    const { signal } = closing
    const options = { signal, windowsHide: true }
    const wheel = join(folder, file)
    try {
      await downloadChecked(address, wheel, {
        digest: { algorithm: 'sha256', encoding: 'hex', value: digest },
        mismatch: 'контрольная сумма не совпала',
        onProgress() {},
        signal,
      })
      await run(uv, ['venv', environment], options)
      await run(uv, ['pip', 'install', '--python', environment, wheel], options)
      await writeFile(mark, '')
    } catch (error) {
      const { stderr } = error as { stderr?: string }
      // Up to two gigabytes, which the user could only delete once the model is installed.
      await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {}) // the first failure is told
      throw new Error(`Установка Vuzu прервана: ${endOf(stderr || networkReason(error))}`)
    }
  }

  async function unload() {
    clearTimeout(idle)
    const last = server
    server = undefined
    last?.kill()
    await last?.exited
  }

  const answers = ({ base, key }: ModelServer) =>
    fetch(`${base}/models`, {
      headers: { Authorization: `Bearer ${key}` },
      signal: AbortSignal.timeout(ANSWER_MS),
    }).then(
      ({ ok }) => ok,
      () => false,
    )

  async function load(): Promise<ModelServer> {
    closing.signal.throwIfAborted()
    become('starting', 'Загружаю Vuzu в память… Первый запуск скачает около 650 МБ.')
    const port = anyLocalPort([])
    const key = randomBytes(24).toString('hex')
    const { stdout, kill, exited } = startProgram(program, ['serve', '--port', String(port)], {
      cwd: folder,
      env: { ...ownEnvironment(), VUZU_API_KEY: key },
      isOwnService: true,
    })
    stdout.resume() // a full pipe would stop it
    guardLoopbackPort(port, exited)
    const started = { base: `http://127.0.0.1:${port}/v1`, key, kill, exited }
    server = started
    void exited.then(() => {
      if (server !== started) return
      server = undefined
      if (!preparing) become('installed', 'Локальный процесс остановлен. Повторите запуск.')
    })
    for (const end = Date.now() + LOAD_MS; Date.now() < end; await pause(POLL_MS)) {
      if (server !== started) throw new Error(`Не удалось запустить Vuzu: ${endOf((await exited).stderr)}`)
      if (!(await answers(started))) continue
      become('ready', 'Vuzu · локально · CPU · без ключей')
      return started
    }
    await unload()
    throw new Error('Модель не загрузилась за 10 минут. Проверьте интернет и повторите.')
  }

  async function prepare(): Promise<ModelServer> {
    try {
      if (!isInstalled()) await install()
      return server ?? (await load())
    } catch (error) {
      become('error', messageOf(error))
      throw error
    }
  }

  function restLater() {
    clearTimeout(idle)
    idle = setTimeout(async () => {
      if (busy()) return restLater()
      await unload()
      become('installed', 'Vuzu выгружена после 10 минут простоя · запуск по запросу')
    }, IDLE_MS).unref()
  }

  async function ready(): Promise<ModelServer> {
    preparing ??= prepare().finally(() => {
      preparing = undefined
    })
    const { base, key } = await preparing
    restLater()
    return { base, key }
  }

  return {
    status: () => state,
    /** Installs the model where it is missing, and loads it. */
    install: ready,

    /** Loads it when it is not in memory. */
    async connection(): Promise<ModelServer> {
      if (!isInstalled()) throw new Error('Откройте «Быстрый браузер» и установите локальную модель.')
      return ready()
    },

    async remove(): Promise<void> {
      if (busy()) throw new Error('Сначала остановите текущую задачу')
      if (preparing) throw new Error('Дождитесь окончания установки или запуска')
      await unload()
      await rm(folder, { recursive: true, force: true, maxRetries: 3 })
      become('missing', missing.message)
    },

    async dispose(): Promise<void> {
      closing.abort()
      await unload()
      await preparing?.catch(() => {}) // takes away what it has begun to install
    },
  }
}

export type Vuzu = ReturnType<typeof createVuzu>
