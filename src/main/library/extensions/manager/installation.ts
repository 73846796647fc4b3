import { onlyTexts } from '#shared/base'
import type { ExtensionManifest, ExtensionPermission } from '#shared/library/items'
import type { ExtensionData } from '../api/data.ts'
import type { ExtensionRecord, ExtensionStore } from '../packages/index.ts'
import type { Connections } from './connections.ts'
import type { ExtensionLogs } from './logs.ts'
import type { OpenRequests } from './open-requests.ts'
import { type Ask, beginning } from './questions.ts'
import type { Runs } from './runs.ts'

const NOT_STARTED = 'Ошибка активации'
const WENT_BACK = 'Новая версия не запустилась. Восстановлена предыдущая; включите её вручную.'

export interface InstallationDeps {
  store: ExtensionStore
  runs: Runs
  data: ExtensionData
  connections: Connections
  requests: OpenRequests
  logs: ExtensionLogs
  ask: Ask
  changed(): void
  /** Ends the agent sessions that use the extension. Fails when the user would rather keep them. */
  stopDependents(id: string): Promise<void>
}

/** A longer description would move what follows it out of sight. */
const DESCRIPTION_LENGTH = 500

function installDetail({ publisher, version, description }: ExtensionManifest, hash: string): string {
  return [
    `${publisher} · ${version}`,
    beginning(description.replace(/\s+/g, ' '), DESCRIPTION_LENGTH),
    '',
    'Локальный пакет: автор не проверен каталогом. После установки расширение выключено.',
    `SHA-256: ${hash}`,
  ].join('\n')
}

function grantDetail({ network = [] }: ExtensionManifest, grants: readonly ExtensionPermission[]): string {
  const rules = network.map(
    ({ origin, methods, local }) => `${origin} · ${methods.join(', ')}${local ? ' · локальная сеть' : ''}`,
  )
  return [
    `Разрешения: ${grants.join(', ') || 'только страницы и команды'}`,
    '',
    'Сетевые адреса:',
    ...(rules.length > 0 ? rules : ['Нет']),
    '',
    'Доступ агентам и папкам предоставляется отдельно.',
  ].join('\n')
}

/** How extensions come, are switched on and off, and go. Every step that gives one more power is the user's own. */
export function createInstallation(deps: InstallationDeps) {
  const { store, runs, data, connections, requests, logs, ask, changed, stopDependents } = deps

  async function saveChange(): Promise<void> {
    await store.save()
    changed()
  }

  async function disable(id: string): Promise<true> {
    const record = store.get(id)
    if (requests.confirming.has(id)) {
      throw new Error('Дождитесь ответа на подтверждаемое действие; его результат ещё неизвестен')
    }
    await stopDependents(id)
    record.enabled = false
    runs.stop(id)
    logs.add(id, 'Выключено. Удалённые услуги и автоматизации продолжают работать.')
    await data.close(id)
    await saveChange()
    return true
  }

  async function goBack(id: string): Promise<ExtensionRecord> {
    const record = store.get(id)
    return record.previous && !record.staysOnFailure ? store.rollback(id) : record
  }

  return {
    disable,

    /** Nothing when the user declined. */
    async installPath(source: string, development: boolean): Promise<ExtensionRecord | undefined> {
      const found = await store.inspect(source, development)
      const { id, name } = found.manifest
      if (!(await ask({ title: `Установить ${name}?`, detail: installDetail(found.manifest, found.hash) }))) return
      const installed = store.records().find(({ manifest }) => manifest.id === id)
      if (installed?.enabled) await disable(id)
      const record = await store.install(found, development ? source : undefined)
      logs.add(id, 'Пакет установлен, ожидает включения')
      changed()
      return record
    },

    async enable(id: string, wanted: unknown): Promise<void> {
      const { manifest, hash } = store.get(id)
      const grants = manifest.permissions.filter((each) => onlyTexts(wanted).includes(each))
      if (!Array.isArray(wanted) || !wanted.every((each) => grants.includes(each))) {
        throw new Error('Недопустимые разрешения')
      }
      if (!(await ask({ title: `Включить ${manifest.name}?`, detail: grantDetail(manifest, grants) }))) return
      if ((await store.digestOf(id)) !== hash) {
        throw new Error('Файлы пакета изменились после установки. Переустановите его.')
      }
      const record = store.get(id)
      Object.assign(record, { enabled: true, grants, error: undefined })
      await store.save()
      try {
        await runs.activate(id)
        logs.add(id, 'Расширение включено')
        changed()
      } catch (error) {
        runs.stop(id)
        record.enabled = false
        await data.close(id)
        const current = await goBack(id)
        current.error = current.hash === hash ? NOT_STARTED : WENT_BACK
        await saveChange()
        throw error
      }
    },

    async rollback(id: string): Promise<void> {
      await disable(id)
      await store.rollback(id)
      changed()
    },

    /** False when the user declined. */
    async uninstall(id: string, clearData: boolean): Promise<boolean> {
      const { name } = store.get(id).manifest
      const detail = 'Удалённые услуги, подписки и автоматизации не отменяются.'
      if (!(await ask({ title: `Удалить ${name}?`, detail }))) return false
      await disable(id)
      if (clearData) connections.forgetTemporary(id)
      await store.uninstall(id, clearData)
      changed()
      return true
    },
  }
}

export type Installation = ReturnType<typeof createInstallation>
