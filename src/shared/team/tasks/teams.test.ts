import { expect, test } from 'vitest'
import { validateTeamRoles } from './teams.ts'

const role = (id: string, fields: object = {}) => ({
  id,
  title: ` ${id} `,
  instruction: 'часть',
  engine: 'codex',
  model: '',
  dependsOn: [],
  readOnly: false,
  ...fields,
})
const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((id) => role(id))

test('roles are stored trimmed, and all of a fusion only read', () => {
  const stored = { id: 'a', title: 'a', instruction: 'часть', engine: 'codex', dependsOn: [], readOnly: true }
  expect(validateTeamRoles('fusion', [a, b])).toEqual([stored, { ...stored, id: 'b', title: 'b' }])
})

test.each<[string, unknown, string]>([
  ['solo', [a], 'Проверьте состав команды (1–12 ролей)'],
  ['orchestrator', [], 'Проверьте состав команды (1–12 ролей)'],
  ['orchestrator', [a, a], 'Повторяющиеся роли'],
  ['orchestrator', [null], 'Некорректная роль команды'],
  ['orchestrator', [role('lead')], 'Некорректная роль команды'],
  ['orchestrator', [role('Role1')], 'Некорректная роль команды'],
  ['orchestrator', [role('a', { dependsOn: ['a'] })], 'Некорректная роль команды'],
  ['orchestrator', [role('a', { dependsOn: ['x'] })], 'Некорректная роль команды'],
  ['orchestrator', [role('a', { model: '-x' })], 'Некорректный идентификатор модели'],
  [
    'orchestrator',
    [role('a', { dependsOn: ['b'] }), role('b', { dependsOn: ['a'] }), c],
    'Цикл зависимостей в команде',
  ],
  ['swarm', [a, b, c, d], 'Swarm: три независимые роли реализации и ведущий'],
  ['swarm', [a, b, role('c', { readOnly: true })], 'Swarm: три независимые роли реализации и ведущий'],
  ['fusion', [a], 'Fusion: два или три независимых анализа'],
  ['fusion', [a, role('b', { dependsOn: ['a'] })], 'Fusion: два или три независимых анализа'],
])('%s %j is refused', (mode, roles, message) => {
  expect(() => validateTeamRoles(mode, roles)).toThrow(message)
})
