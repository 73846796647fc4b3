import type { ExtensionPermission } from '#shared/library/items'
import { EXTENSION_API_VERSION } from '../packages/index.ts'
import { type ExtensionRpc, JsonAnswer } from '../runtime/index.ts'
import { REVOKED, requireGrant } from './access.ts'
import { keyArgument, textArgument } from './arguments.ts'
import { createFileMethods } from './files.ts'
import type { ApiCall, ApiParts } from './parts.ts'
import { aiProvider, networkProvider } from './provider-records.ts'
import { createRequestMethods } from './requests.ts'

const MESSAGE_LENGTH = 300
/** One notice at a time is enough; the others are in the log. */
const TOAST_GAP_MS = 30_000

interface Method {
  /** What the user must have granted. */
  grants?: readonly ExtensionPermission[]
  run(call: ApiCall, ...args: unknown[]): unknown
}

/** All that the code of extensions may ask of the application. */
export function createExtensionApi(parts: ApiParts): ExtensionRpc {
  const { store, runs, requests, providers, connections, data, logs, workspaces, askFor, changed, offersChanged } =
    parts
  const { request, signIn } = createRequestMethods(parts)
  const { read, write } = createFileMethods(parts)
  const toastedAt = new Map<string, number>()

  /** The application shows one surface at a time, over the workspace that it belongs to. */
  async function openSurface({ caller, record }: ApiCall, kind: 'tab' | 'panel', page: unknown, folder: unknown) {
    const root = textArgument(folder)
    const isActive = () => workspaces().active?.root === root
    if (!record.workspaceRoots.includes(root) || !isActive()) {
      throw new Error('Откройте разрешённое рабочее пространство')
    }
    const window = parts.mainWindow()
    if (!window) throw new Error('Окно приложения недоступно')
    for (const [, runtime] of runs.all()) runtime.closeSurface()
    const runtime = await runs.activate(caller.id)
    await runtime.openSurface(textArgument(page), root, kind, window)
    if (!isActive()) runtime.closeSurface()
  }

  async function openExternal({ caller, record, assertOwner }: ApiCall, address: unknown) {
    const url = new URL(textArgument(address))
    if (url.protocol !== 'https:' || url.username || url.password) throw new Error('Только HTTPS')
    if (!record.manifest.network?.some(({ origin }) => origin === url.origin)) throw new Error('Адрес не объявлен')
    const isAllowed = await askFor(caller.id, 'Открыть сайт сервиса?', url.href)
    assertOwner()
    if (isAllowed) parts.openAddress(url.href)
  }

  function notify({ caller: { id }, record }: ApiCall, message: unknown) {
    const isDue = Date.now() - (toastedAt.get(id) ?? Number.NEGATIVE_INFINITY) >= TOAST_GAP_MS
    const isToast = record.grants.includes('ui.notify') && isDue
    logs.add(id, textArgument(message, MESSAGE_LENGTH), isToast)
    if (!isToast) return
    toastedAt.set(id, Date.now())
    changed()
  }

  function assertRuntime({ caller }: ApiCall) {
    if (!caller.runtime) throw new Error('Регистрация только из activate')
  }

  const visibleWorkspaces = ({ record }: ApiCall) =>
    workspaces().all.filter(({ root }) => record.workspaceRoots.includes(root))

  const methods: Record<string, Method> = {
    info: {
      run: ({ caller: { id } }) => ({ id, apiVersion: EXTENSION_API_VERSION, locale: 'ru', theme: parts.theme() }),
    },
    'auth.connect': { grants: ['credentials', 'http'], run: signIn },

    'storage.get': {
      grants: ['storage'],
      run: async ({ caller: { id } }, key) => new JsonAnswer(await data.get(id, keyArgument(key))),
    },
    'storage.set': {
      grants: ['storage'],
      run: ({ caller: { id } }, key, value) => data.set(id, keyArgument(key), value),
    },
    'storage.delete': { grants: ['storage'], run: ({ caller: { id } }, key) => data.delete(id, keyArgument(key)) },
    'operations.list': { grants: ['storage'], run: ({ caller: { id } }) => data.operations(id) },
    'operations.set': { grants: ['storage'], run: ({ caller: { id } }, operation) => data.setOperation(id, operation) },

    'credentials.list': { grants: ['credentials'], run: ({ caller: { id } }) => connections.list(id) },
    'credentials.remove': {
      grants: ['credentials'],
      async run({ caller: { id } }, key) {
        await connections.remove(id, keyArgument(key))
        changed()
        offersChanged()
      },
    },

    'http.request': { grants: ['http'], run: request },
    'http.cancel': { run: ({ caller: { id } }, requestId) => requests.cancel(id, keyArgument(requestId)) },

    'workspace.roots': { run: ({ record }) => record.workspaceRoots },
    'workspace.subscribe': { grants: ['workspace.events'], run: () => null },
    'workspace.list': { grants: ['workspace.metadata'], run: visibleWorkspaces },
    'workspace.current': {
      grants: ['workspace.metadata'],
      run: (call) => visibleWorkspaces(call).find(({ id }) => id === workspaces().active?.id),
    },
    'workspace.read': { grants: ['workspace.read'], run: read },
    'workspace.write': { grants: ['workspace.write'], run: write },

    'ui.notify': { run: notify },
    'ui.openExternal': { run: openExternal },
    'ui.openPage': {
      run: async ({ caller: { id } }, page) => (await runs.activate(id)).openPage(textArgument(page)),
    },
    'ui.openTab': { grants: ['ui.surfaces'], run: (call, page, root) => openSurface(call, 'tab', page, root) },
    'ui.openPanel': { grants: ['ui.surfaces'], run: (call, page, root) => openSurface(call, 'panel', page, root) },
    'ui.closeSurface': { run: ({ caller: { id } }) => runs.runtimeOf(id)?.closeSurface() },

    'commands.execute': {
      async run({ caller: { id }, record }, given, input) {
        const command = textArgument(given)
        if (!record.manifest.commands?.some((each) => each.id === command)) throw new Error('Команда не объявлена')
        return (await runs.activate(id)).invoke('command', command, input)
      },
    },

    'aiProviders.register': {
      grants: ['aiProviders'],
      run(call, given) {
        assertRuntime(call)
        const provider = aiProvider(given, call.record.manifest)
        providers.ai.set(`${call.caller.id}/${provider.id}`, provider)
        changed()
      },
    },
    'networkProviders.register': {
      grants: ['networkProviders'],
      run(call, given) {
        assertRuntime(call)
        const provider = networkProvider(given)
        providers.networks.set(`${call.caller.id}/${provider.id}`, provider)
        changed()
      },
    },
  }

  return async (caller, name, args) => {
    const assertOwner = () => {
      const isCurrent = runs.runtimeOf(caller.id)?.generation === caller.generation
      if (!isCurrent || !store.get(caller.id).enabled) throw new Error(REVOKED)
    }
    assertOwner()
    const method = Object.hasOwn(methods, name) ? methods[name] : undefined
    if (!method) throw new Error('Неизвестный метод SDK')
    const record = store.get(caller.id)
    for (const permission of method.grants ?? []) requireGrant(record, permission)
    return (await method.run({ caller, record, assertOwner }, ...args)) ?? null
  }
}
