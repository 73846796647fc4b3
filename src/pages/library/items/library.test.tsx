// @vitest-environment happy-dom

import { renderHook, screen, within } from '@testing-library/react'
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { button, fill, isDisabled, press, renderPage, tick } from '#pages/kit/ui/testing'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import type {
  CatalogItem,
  ImportApplyResult,
  ImportView,
  InstallResult,
  ItemAttachment,
  MySkill,
  ReachReply,
  SkillSaved,
  SkillSource,
} from '#shared/library/items'
import type { Workspace } from '#shared/window/state'
import { useInstalled } from './catalog/use-installed.ts'
import { LibraryDetail } from './detail/library-detail.tsx'
import { ImportDialog } from './import/import-dialog.tsx'
import { useChange } from './page/use-change.ts'
import { reloadNote, reloadPluginsIn } from './panes/reload-plugins.ts'
import { PluginsPage } from './settings/plugins-page.tsx'
import { MySkills } from './skills/my-skills.tsx'
import { reachSummary } from './skills/reach.ts'
import { SkillReachModal } from './skills/skill-reach-modal.tsx'
import { SkillWizard } from './skills/skill-wizard.tsx'

const pane = (id: string, agent: 'claude' | 'codex' | 'shell' = 'claude') => ({ id, title: id, agent })
const workspace = (id: string, panes: Workspace['panes'], more: Partial<Workspace> = {}): Workspace => ({
  id,
  name: id,
  root: `/${id}`,
  panes,
  layout: null,
  createdAt: 1,
  updatedAt: 1,
  ...more,
})

const item: CatalogItem = {
  id: 'mcp:test/demo',
  kind: 'mcp',
  slug: 'demo',
  title: { ru: 'Проба' },
  install: { via: 'mcp-add-json', mcpJson: {} },
  icon: null,
  tags: [],
  popularity: {},
  pins: {},
  inputs: [{ key: 'k', env: 'KEY', type: 'secret', required: true, labelRu: 'Ключ' }],
}

const bridge = {
  libraryInstalled: vi.fn(),
  libraryInstall: vi.fn(async (): Promise<InstallResult> => ({ ok: true, itemId: item.id })),
  libraryUninstall: vi.fn(async (): Promise<InstallResult> => ({ ok: true, itemId: item.id })),
  libraryAttachments: vi.fn(async (): Promise<ItemAttachment[]> => []),
  extensionsControl: vi.fn(async () => undefined as object | undefined),
  paneCommand: vi.fn(async (id: string) => id !== 'draft'),
  ptyHas: vi.fn(async (id: string) => id !== 'dead'),
  skillsList: vi.fn(async (): Promise<MySkill[]> => []),
  skillsRead: vi.fn(async (): Promise<SkillSource | null> => ({ description: 'Когда', instructions: 'Тело' })),
  skillsUpdate: vi.fn(async (): Promise<SkillSaved> => ({ ok: true, slug: 'review', dir: '' })),
  skillsSetReach: vi.fn(async (): Promise<ReachReply> => ({ ok: false, error: 'Отказ' })),
  libraryImportParse: vi.fn(async (text: string) => ({ items: [server(text)], notes: [] })),
  libraryImportScan: vi.fn(async () => ({ items: [server('found')], checked: [{ app: 'Cursor', found: 1 }] })),
  libraryImportApply: vi.fn(
    async (): Promise<ImportApplyResult[]> => [{ target: 'claude', ok: true, message: 'Добавлен в Claude Code' }],
  ),
}

const server = (name: string): ImportView => ({
  key: 'paste:0',
  candidate: { kind: 'mcp', name, server: { command: name, args: [] }, from: 'JSON', secretKeys: [] },
})

let main: FakeBridge

beforeEach(() => {
  vi.clearAllMocks()
  main = fakeBridge(bridge)
  useStore.setState({
    workspaces: [
      workspace('a', [pane('rests'), pane('works'), pane('codex', 'codex'), pane('dead')]),
      workspace('b', [pane('draft'), pane('new')], { archived: true }),
    ],
    activeWorkspaceId: 'b',
  })
  const status = (paneId: string, status: 'idle' | 'working') => ({ paneId, status, event: '', ts: 1 })
  useAgentStatusStore
    .getState()
    .applyAll([status('rests', 'idle'), status('works', 'working'), status('draft', 'idle'), status('dead', 'idle')])
})

test('only agents at rest are told to read their plugins again, in the place that changed', async () => {
  const all = await reloadPluginsIn({ scope: 'user' })
  expect(bridge.paneCommand.mock.calls.map(([id]) => id)).toEqual(['rests', 'draft', 'new'])
  expect(reloadNote(all, 'uninstall')).toBe(
    'Терминалов обновлено: 2. Заняты и пропущены: «works», «draft» — им нужен /reload-plugins.',
  )
  const nobody = await reloadPluginsIn({ scope: 'project', workspaceId: 'none' })
  expect(reloadNote(nobody, 'install')).toMatch(/^Открытых терминалов/)
  expect(reloadNote(nobody, 'uninstall')).toBe('')

  useStore.setState(({ workspaces }) => {
    const ofSameFolder = workspace('again', [pane('beside')], { root: workspaces[0]!.root })
    return { workspaces: [...workspaces, ofSameFolder] }
  })
  const { sent } = await reloadPluginsIn({ scope: 'project', workspaceId: 'a' })
  expect(sent.map(({ paneId }) => paneId)).toEqual(['rests', 'beside'])
})

const detail = (more: Partial<CatalogItem> = {}, installed = false) => {
  const onChanged = vi.fn()
  const shown = { ...item, ...more }
  return {
    onChanged,
    shown: renderPage(
      <LibraryDetail item={shown} installed={installed} degraded={false} onChanged={onChanged} onClose={() => {}} />,
    ),
  }
}

test('an install that fails tells why and keeps what was typed', async () => {
  const { onChanged, shown } = detail()
  await shown
  await press('Установить')
  expect(isDisabled(button('🔑 Требуется ключ'))).toBe(true)
  await fill('Ключ', 'tok')
  let finish = (_result: InstallResult) => {}
  bridge.libraryInstall.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)))
  await press('Установить сюда')
  const line = (itemId: string, text: string) => main.emit('onLibraryProgress', { itemId, phase: 'run', line: text })
  act(() => {
    for (let at = 0; at < 70; at++) line(item.id, `строка ${at}`)
    line('mcp:test/other', 'чужая')
  })
  expect(screen.getByRole('log').textContent?.split('\n')).toHaveLength(61)
  await act(async () => finish({ ok: false, itemId: item.id, code: 'failed', error: 'Не вышло', stderrTail: 'хвост' }))
  expect(screen.getByRole('alert').textContent).toBe('Не вышло')
  await press('Попробовать снова')
  await press('Установить сюда')
  // The archived workspace is not offered, though it is the active one.
  expect(bridge.libraryInstall).toHaveBeenLastCalledWith({
    itemId: item.id,
    scope: 'project',
    workspaceId: 'a',
    cwd: '/a',
    inputs: { k: 'tok' },
  })
  expect(onChanged).toHaveBeenCalledExactlyOnceWith('install', expect.anything(), {
    scope: 'project',
    workspaceId: 'a',
  })
})

test('nothing is offered for an install before it is known what is installed', async () => {
  const answers: ((value: unknown) => void)[] = []
  bridge.libraryInstalled.mockImplementation(() => new Promise((resolve) => answers.push(resolve)))
  const { result } = renderHook(useInstalled)
  const show = () => {
    const installed = result.current.isInstalled(item.id)
    const rest = { degraded: false, onChanged() {}, onClose() {} }
    return renderPage(<LibraryDetail item={item} installed={installed} {...rest} />)
  }
  await show()
  expect(isDisabled(button('Установить'))).toBe(true)
  await act(async () => answers[0]!({ ids: [item.id] }))
  await show()
  expect(screen.getByText('Установлено ✓')).toBeTruthy()
  // The next project may lack it.
  act(() => useStore.setState({ activeWorkspaceId: 'a' }))
  expect(result.current.isInstalled(item.id)).toBeUndefined()
})

test('an install that fails after its panel was closed is told all the same', async () => {
  await detail({ inputs: [] }).shown
  let finish = (_result: InstallResult) => {}
  bridge.libraryInstall.mockReturnValueOnce(new Promise((resolve) => (finish = resolve)))
  await press('Установить')
  await press('Установить сюда')
  await renderPage(null)
  await act(async () => finish({ ok: false, itemId: item.id, code: 'failed', error: 'Нет сети.' }))
  expect(screen.getByRole('alertdialog').textContent).toContain('Не удалось установить «Проба». Нет сети.')
  await press('Закрыть')
})

test.each<[string, CatalogItem['install'], string]>([
  ['a server', item.install, 'Чтобы подключить «Проба», осталось перезапустить терминалы: «rests», «works».'],
  ['a plugin', { via: 'plugin', pluginId: 'p@m' }, '«works» сейчас занят — отправьте /reload-plugins'],
])('whoever has left the library hears which agents still lack %s', async (_what, install, told) => {
  let lookedUp = () => {}
  const refreshed = new Promise<void>((resolve) => (lookedUp = resolve))
  const { result, unmount } = renderHook(() => useChange(() => refreshed, vi.fn()))
  const changed = result.current.onChanged('install', { ...item, install }, { scope: 'project', workspaceId: 'a' })
  unmount()
  await act(async () => {
    lookedUp()
    await changed
  })
  expect(screen.getByRole('alertdialog').textContent).toContain(told)
  await press('Закрыть')
})

test('a plugin is called one, and nobody promises that it gives the agent no new powers', async () => {
  await detail({ kind: 'skill', install: { via: 'plugin', pluginId: 'p@m' } }).shown
  expect(screen.getByText(/^Плагин · /)).toBeTruthy()
  expect(screen.queryByText(/новых прав/)).toBeNull()
})

test('a removal asks first, and leaves the other places alone', async () => {
  const everywhere: ItemAttachment = { scope: 'user', label: 'Все проекты' }
  bridge.libraryAttachments
    .mockResolvedValueOnce([everywhere, { scope: 'project', workspaceId: 'b', label: 'b' }])
    .mockResolvedValueOnce([everywhere])
  await detail({}, true).shown
  await press('Удалить: b')
  expect(screen.getByRole('alertdialog').textContent).toContain('Удалить «Проба» в «b»?')
  expect(bridge.libraryUninstall).not.toHaveBeenCalled()
  await press('Удалить')
  const from = { scope: 'project', workspaceId: 'b', cwd: '/b' }
  expect(bridge.libraryUninstall).toHaveBeenCalledWith({ itemId: item.id, inputs: undefined, ...from })
  await press('Готово')
  expect([screen.queryByText('Удалить: b'), isDisabled(button('Удалить'))]).toEqual([null, false])
})

test('whoever tries a removal again is not led to an install', async () => {
  const failed = { ok: false, itemId: item.id, code: 'failed', error: 'Не вышло' } as const
  bridge.libraryUninstall.mockResolvedValueOnce(failed)
  await detail({}, true).shown
  await press('Удалить')
  await act(async () => within(screen.getByRole('alertdialog')).getByRole('button', { name: 'Удалить' }).click())
  await press('Попробовать снова')
  expect([isDisabled(button('Удалить')), screen.queryByText('Куда установить')]).toEqual([false, null])
})

test('a package that the user declined is not called installed', async () => {
  const installed = () => screen.queryByText(/^Пакет установлен выключенным/)
  await detail({ extensionPackage: { url: 'https://a.test/x', sha256: 'ab' }, availability: 'source-only' }).shown
  await press('Установить расширение')
  expect(installed()).toBeNull()
  bridge.extensionsControl.mockResolvedValueOnce({ extensions: [{}] })
  await press('Установить расширение')
  expect(installed()).not.toBeNull()
})

const skill: MySkill = {
  slug: 'review',
  name: 'review',
  description: 'Старое',
  origin: 'user',
  dir: '/home/.claude/skills/review',
  claudeInstalled: true,
  claudeEnabled: true,
  codexInstalled: false,
  codexEnabled: false,
  codexDrifted: false,
  reach: { mode: 'selected', workspaceIds: ['gone'], paneIds: ['rests', 'draft'] },
  updatedAt: 0,
}

test('a skill that could not be read is not saved over', async () => {
  bridge.skillsRead.mockResolvedValueOnce(null)
  const onSaved = vi.fn()
  await renderPage(<SkillWizard edit={skill} onSaved={onSaved} onClose={() => {}} />)
  expect(isDisabled(button('Сохранить'))).toBe(true)
  const instructions = screen.getByLabelText<HTMLTextAreaElement>('Инструкции')
  expect(instructions.readOnly).toBe(true)
  await press('Повторить')
  expect(instructions.readOnly).toBe(false)
  await fill('Когда применять', ' Новое ')
  await press('Сохранить')
  expect(bridge.skillsUpdate).toHaveBeenCalledWith(
    expect.objectContaining({ slug: 'review', description: 'Новое', instructions: 'Тело', scope: 'user' }),
  )
  expect(onSaved).toHaveBeenCalledOnce()
})

test('a skill that is being written is there again when the user was called away, and gone when he gives it up', async () => {
  const open = () => renderPage(<SkillWizard onSaved={() => {}} onClose={() => {}} />)
  const written = () => screen.getByLabelText<HTMLTextAreaElement>('Инструкции').value
  const project = () => screen.queryByRole<HTMLSelectElement>('combobox', { name: 'Проект' })?.value
  const forCodex = () => screen.getByRole<HTMLInputElement>('checkbox', { name: 'Также для Codex' })
  await open()
  await fill('Инструкции', 'Шаг 1')
  await tick('В одном проекте')
  await tick('Также для Codex')
  await renderPage(null)
  useStore.setState({ workspaces: [workspace('c', []), workspace('a', [])], activeWorkspaceId: 'c' })
  await open()
  expect([written(), project(), forCodex().checked]).toEqual(['Шаг 1', 'a', true])
  await press('Отмена')
  await act(async () => within(screen.getByRole('alertdialog')).getByRole('button', { name: 'Закрыть' }).click())
  await renderPage(null)
  await open()
  expect([written(), project(), forCodex().checked]).toEqual(['', undefined, false])
})

test('nothing is typed into a skill that is being saved', async () => {
  await renderPage(<SkillWizard edit={skill} onSaved={() => {}} onClose={() => {}} />)
  let refuse = (_reply: SkillSaved) => {}
  bridge.skillsUpdate.mockReturnValueOnce(new Promise((resolve) => (refuse = resolve)))
  await fill('Инструкции', 'Шаг 1')
  await press('Сохранить')
  const text = screen.getByLabelText<HTMLTextAreaElement>('Инструкции')
  const isOpen = () => !text.closest('fieldset:disabled')
  expect(isOpen()).toBe(false)
  await act(async () => refuse({ ok: false, error: 'Нет места' }))
  expect([isOpen(), text.value]).toEqual([true, 'Шаг 1'])
  await press('Отмена')
  await act(async () => within(screen.getByRole('alertdialog')).getByRole('button', { name: 'Закрыть' }).click())
})

test('what an agent has written into a skill meanwhile is not saved over unasked', async () => {
  const onSaved = vi.fn()
  await renderPage(<SkillWizard edit={skill} onSaved={onSaved} onClose={() => {}} />)
  await fill('Когда применять', 'Новое')
  bridge.skillsRead.mockResolvedValueOnce({ description: 'Когда', instructions: 'Дописано' })
  await press('Сохранить')
  expect([screen.getByRole('alertdialog').textContent, bridge.skillsUpdate.mock.calls]).toEqual([
    expect.stringContaining('возможно, его дописал агент'),
    [],
  ])
  await press('Записать')
  expect(onSaved).toHaveBeenCalledOnce()
})

test.each([
  ['A', 'Только строчные латинские буквы, цифры и дефис — от 2 до 48 символов.', 'a'],
  [' Код ревью ', 'Только строчные латинские буквы, цифры и дефис — от 2 до 48 символов.', 'код ревью'],
  ['--', 'Дефис не может быть первым или последним символом.', '--'],
])('the name "%s" is refused at once', async (typed, reason, shown) => {
  await renderPage(<SkillWizard onSaved={() => {}} onClose={() => {}} />)
  await fill('Имя скилла', typed)
  expect(screen.queryByText(reason)).not.toBeNull()
  expect(screen.getByLabelText<HTMLInputElement>('Имя скилла').value).toBe(shown)
})

test('a whole workspace covers its panes, and a refusal keeps the ticks', async () => {
  await renderPage(<SkillReachModal skill={skill} onSaved={() => {}} onClose={() => {}} />)
  const tick = (name: string) => screen.getByRole<HTMLInputElement>('checkbox', { name })
  await act(async () => tick('b (архив)').click())
  expect([tick('new').checked, tick('new').disabled, tick('works').checked]).toEqual([true, true, false])
  await press('Сохранить')
  expect(bridge.skillsSetReach).toHaveBeenCalledWith(
    expect.objectContaining({ reach: { mode: 'selected', workspaceIds: ['gone', 'b'], paneIds: ['rests'] } }),
  )
  expect(screen.getByRole('alert').textContent).toBe('Отказ')
  expect(tick('b (архив)').checked).toBe(true)
})

test('a skill that an agent or another window has made shows when the user comes back', async () => {
  await renderPage(<MySkills onToast={() => {}} />)
  expect(screen.queryByText('Своих скиллов пока нет')).not.toBeNull()
  bridge.skillsList.mockResolvedValueOnce([skill])
  await act(async () => void dispatchEvent(new Event('focus')))
  expect(screen.queryByRole('article', { name: skill.slug })).not.toBeNull()
  // Its workspace is gone.
  expect(screen.getByRole('button', { name: /терминал/ }).textContent).toBe('2 терминала')
})

test.each([
  [[], [], 'Нигде'],
  [['a'], ['1', '2', '3'], '1 воркспейс · 3 терминала'],
  [Array(21).fill('a'), [], '21 воркспейс'],
  [[], Array(12).fill('a'), '12 терминалов'],
])('a reach in words: %#', (workspaceIds, paneIds, words) =>
  expect(reachSummary({ mode: 'selected', workspaceIds, paneIds })).toBe(words),
)

test('a scan takes the place of the text, but not of one that was typed meanwhile', async () => {
  await renderPage(<ImportDialog close={() => {}} onSearch={() => {}} />)
  const text = () => screen.getByLabelText<HTMLTextAreaElement>('Ссылка, команда или конфиг').value
  await fill('Ссылка, команда или конфиг', 'one')
  await press(/^Найти у меня/)
  expect([text(), screen.queryByText('Cursor: 1') !== null]).toEqual(['', true])

  let answer = () => {}
  const slow = new Promise<Awaited<ReturnType<typeof bridge.libraryImportScan>>>((resolve) => {
    answer = () => resolve({ items: [], checked: [] })
  })
  bridge.libraryImportScan.mockReturnValueOnce(slow)
  await press(/^Найти у меня/)
  await fill('Ссылка, команда или конфиг', 'two')
  await act(async () => answer())
  expect(text()).toBe('two')
})

test('what was added belongs to the list that was shown, and nothing is added while a new one is looked for', async () => {
  vi.useFakeTimers()
  try {
    const close = vi.fn()
    await renderPage(<ImportDialog close={close} onSearch={() => {}} />)
    const paste = async (text: string) => {
      await fill('Ссылка, команда или конфиг', text)
      const add = screen.queryByRole<HTMLButtonElement>('button', { name: 'Добавить' })
      await act(() => vi.advanceTimersByTimeAsync(250))
      return add && isDisabled(add)
    }
    await paste('one')
    await press('Добавить')
    expect(screen.queryByText('Добавлен в Claude Code')).not.toBeNull()
    expect(await paste('two')).toBe(true)
    const row = within(screen.getByRole('listitem'))
    expect([row.queryByText('Добавлен в Claude Code'), row.queryAllByText('two').length]).toEqual([null, 2])
    await act(async () => screen.getByLabelText('Claude Code').click())
    await press('Добавить')
    expect(bridge.libraryImportApply).toHaveBeenLastCalledWith({ key: 'paste:0', targets: ['codex'] })
    await press(/^Закрыть/)
    expect(close).toHaveBeenCalledExactlyOnceWith(['one', 'two'])
  } finally {
    vi.useRealTimers()
  }
})

test.each([
  ['was added to Codex, whose open terminals need a restart for it', true, 1],
  ['could not be added to Codex, and so needs no restart', false, 0],
])('a server %s', async (_, ok, notes) => {
  bridge.libraryImportApply.mockResolvedValueOnce([{ target: 'codex', ok, message: 'Ответ' }])
  await renderPage(<ImportDialog close={() => {}} onSearch={() => {}} />)
  await press(/^Найти у меня/)
  await press('Добавить')
  expect(screen.queryByText('Ответ')).not.toBeNull()
  expect(screen.queryAllByText(/терминалы с Codex увидят сервер после перезапуска/)).toHaveLength(notes)
})

test('what is installed and can not be read is not told as nothing', async () => {
  bridge.libraryInstalled.mockRejectedValueOnce(new Error('нет доступа'))
  await renderPage(<PluginsPage onClose={() => {}} onSection={() => {}} />)
  expect(screen.getByRole('alert').textContent).toContain('нет доступа')
  expect(screen.queryByText('Пока ничего не установлено.')).toBeNull()
})
