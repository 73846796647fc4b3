import { messageOf, objectOrEmpty, textOnly } from '#shared/base'
import type { LocalModelState } from '#shared/browser'
import { type ChatModel, chatModel } from './chat-model.ts'
import type { Vuzu } from './vuzu.ts'

/** Where no server listens, this computer says so at once. One that is at work may take its time. */
const LOOK_MS = 5000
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

const NO_SERVER = 'Локальная модель ещё не установлена. Запустите её сервер на этом компьютере и укажите адрес.'

/** The model server that the user runs on this computer; without its address, the maker's own model. */
export function createLocalModel(settings: () => Promise<Settings>, vuzu: Vuzu) {
  let known: { key: string; at: number; state: LocalModelState } | undefined

  async function look({ localUrl, model }: Settings): Promise<{ state: LocalModelState; found?: string }> {
    const canInstall = false
    try {
      const models = await modelsAt(baseOf(localUrl))
      const found = models.includes(model) ? model : (models[0] ?? model)
      return { state: { state: 'ready', message: `${found} · локально · без ключей`, canInstall }, found }
    } catch {
      const message = `Сервер модели по адресу ${localUrl} не отвечает. Запустите его и повторите.`
      return { state: { state: 'error', message, canInstall } }
    }
  }

  function own(): LocalModelState {
    const state = vuzu.status()
    return state.state === 'missing' && !state.canInstall ? { ...state, message: NO_SERVER } : state
  }

  const model = {
    async status(): Promise<LocalModelState> {
      const wanted = await settings()
      if (!wanted.localUrl) return own()
      const key = `${wanted.localUrl} ${wanted.model}`
      if (known?.key !== key || Date.now() - known.at > KNOWN_FOR_MS) {
        known = { key, at: Date.now(), state: (await look(wanted)).state }
      }
      return known.state
    },

    /** Answers at once; how far it is shows the status. A server of the user's is only looked for again. */
    async install(): Promise<LocalModelState> {
      known = undefined
      const { localUrl } = await settings()
      if (!localUrl && vuzu.status().canInstall) {
        vuzu.install().catch((error) => console.error('[browser-run] install:', messageOf(error)))
      }
      return model.status()
    },

    async remove(): Promise<LocalModelState> {
      await vuzu.remove()
      return model.status()
    },

    async connection(): Promise<ChatModel> {
      const wanted = await settings()
      if (!wanted.localUrl) return chatModel({ ...(await vuzu.connection()), model: wanted.model, fetch: direct })
      const { state, found = wanted.model } = await look(wanted)
      if (state.state !== 'ready') throw new Error(state.message)
      return chatModel({ base: baseOf(wanted.localUrl), model: found, key: '', fetch: direct })
    },
  }
  return model
}
