import type { LocalModelState } from '#shared/browser'
import { objectOrEmpty, textOnly } from '#shared/forms'
import { type ChatModel, chatModel } from './chat-model.ts'

/** A server on this computer answers at once, or it is not there. */
const LOOK_MS = 2000
/** The panel asks with every step of a run. */
const KNOWN_FOR_MS = 5000

/** With the version that all such servers have in their address. */
function baseOf(address: string): string {
  const trimmed = address.replace(/\/+$/, '')
  return new URL(trimmed).pathname === '/' ? `${trimmed}/v1` : trimmed
}

/** Direct: what listens on this computer is reached without a proxy. */
const direct = (url: string, init: RequestInit) => fetch(url, { ...init, redirect: 'error' })

async function modelsAt(base: string): Promise<string[]> {
  const response = await direct(`${base}/models`, { signal: AbortSignal.timeout(LOOK_MS) })
  if (!response.ok) return [] // a server of a single model need not list it
  const { data } = objectOrEmpty(await response.json().catch(() => undefined))
  return Array.isArray(data) ? data.flatMap((model) => textOnly(objectOrEmpty(model).id) ?? []) : []
}

interface Settings {
  localUrl: string
  model: string
}

/** The model server that the user runs on this computer. */
export function createLocalModel(settings: () => Promise<Settings>) {
  let known: { key: string; at: number; state: LocalModelState } | undefined

  async function look({ localUrl, model }: Settings): Promise<{ state: LocalModelState; found?: string }> {
    if (!localUrl) {
      const message = 'Локальная модель ещё не установлена. Запустите её сервер на этом компьютере и укажите адрес.'
      return { state: { state: 'missing', message } }
    }
    try {
      const models = await modelsAt(baseOf(localUrl))
      const found = models.includes(model) ? model : (models[0] ?? model)
      return { state: { state: 'ready', message: `${found} · локально · без ключей` }, found }
    } catch {
      const message = `Сервер модели по адресу ${localUrl} не отвечает. Запустите его и повторите.`
      return { state: { state: 'error', message } }
    }
  }

  return {
    async status(): Promise<LocalModelState> {
      const wanted = await settings()
      const key = `${wanted.localUrl} ${wanted.model}`
      if (known?.key !== key || Date.now() - known.at > KNOWN_FOR_MS) {
        known = { key, at: Date.now(), state: (await look(wanted)).state }
      }
      return known.state
    },

    async connection(): Promise<ChatModel> {
      const wanted = await settings()
      const { state, found = wanted.model } = await look(wanted)
      if (state.state !== 'ready') throw new Error(state.message)
      return chatModel({ base: baseOf(wanted.localUrl), model: found, key: '', fetch: direct })
    },
  }
}
