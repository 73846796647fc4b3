import { repoPath } from '#main/base/git'
import { isRecord } from '#shared/base'
import {
  emptyWorkspaceConfig,
  type PortHealth,
  portEnvironmentName,
  type WorkspaceConfig,
  type WorkspacePort,
} from '#shared/team/tasks'
import { isCommand } from '../commands/quality.ts'

const MEMBERS = ['version', 'setup', 'run', 'archive', 'copyFiles', 'env', 'ports']
const VARIABLE = /^[A-Za-z_][A-Za-z0-9_]{0,127}$/
const PORT_NAME = /^[A-Za-z0-9_-]{1,40}$/
/** A local path without blanks, backslashes, control characters and anchors. */
const HEALTH_PATH = /^\/(?!\/)[^\s\\#\p{Cc}]{0,499}$/u

const isWholeWithin = (value: unknown, least: number, most: number): value is number =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most

const hasRepeats = (names: readonly unknown[]) => new Set(names).size < names.length
const lower = (name: string) => name.toLowerCase()

function commandList(value: unknown, label: string, most: number): string[] {
  if (value === undefined) return []
  if (!Array.isArray(value) || value.length > most || !value.every(isCommand)) {
    throw new Error(`Некорректное поле workspace.json: ${label}`)
  }
  return value.map((item) => item.trim())
}

function healthOf(value: unknown): PortHealth {
  const { path, status = 200, contains, ...others } = isRecord(value) ? value : {}
  const usablePath = typeof path === 'string' && HEALTH_PATH.test(path)
  const usableText =
    contains === undefined || (typeof contains === 'string' && contains !== '' && contains.length <= 256)
  if (!usablePath || !isWholeWithin(status, 200, 299) || !usableText || Object.keys(others).length > 0) {
    throw new Error('health: локальный путь, HTTP 2xx и необязательный фрагмент ответа до 256 символов')
  }
  return { path, status, ...(contains !== undefined && { contains }) }
}

function portOf(value: unknown): WorkspacePort {
  const { name, port, health } = isRecord(value) ? value : {}
  if (typeof name !== 'string' || !PORT_NAME.test(name) || !isWholeWithin(port, 1024, 65_535)) {
    throw new Error('Порты: имя и число 1024–65535')
  }
  return { name, port, ...(health !== undefined && { health: healthOf(health) }) }
}

function portsOf(value: unknown): WorkspacePort[] {
  if (value === undefined) return []
  if (!Array.isArray(value) || value.length > 20) throw new Error('Некорректные ports')
  const ports = value.map(portOf)
  if (hasRepeats(ports.map(({ name }) => lower(name))) || hasRepeats(ports.map(({ port }) => port))) {
    throw new Error('Повторяющиеся ports')
  }
  if (hasRepeats(ports.map(({ name }) => portEnvironmentName(name)))) {
    throw new Error('Имена ports совпадают после преобразования в переменные YELTO_PORT_*')
  }
  return ports
}

/** Checks the parsed `.yelto/workspace.json`. The order of the fields is part of a stored digest. */
export function parseWorkspaceConfig(raw: unknown): WorkspaceConfig {
  if (!isRecord(raw)) throw new Error('workspace.json должен содержать объект')
  if (raw.version !== 1 || Object.keys(raw).some((member) => !MEMBERS.includes(member))) {
    throw new Error('Неизвестная версия или поле workspace.json')
  }
  const setup = commandList(raw.setup, 'setup', 20)
  const archive = commandList(raw.archive, 'archive', 20)
  const [run] = raw.run === undefined ? [] : commandList([raw.run], 'run', 1)
  const copyFiles = commandList(raw.copyFiles, 'copyFiles', 50).map(repoPath)
  if (hasRepeats(copyFiles.map(lower))) throw new Error('Повторяющиеся пути copyFiles')
  const env = commandList(raw.env, 'env', 50)
  if (!env.every((name) => VARIABLE.test(name)) || hasRepeats(env.map(lower)))
    throw new Error('Некорректный список env')
  const ports = portsOf(raw.ports)
  return { ...emptyWorkspaceConfig(), setup, archive, copyFiles, env, ports, ...(run && { run }) }
}
