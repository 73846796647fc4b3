// @vitest-environment happy-dom

import { fireEvent, screen } from '@testing-library/react'
import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { button, isDisabled, press, renderPage } from '#pages/kit/ui/testing'
import { useChatSessions } from '#pages/model/chats'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { useFiles } from '#pages/project/files/testing'
import type { ChatMeta, ChatTurn, ChatViewRecord } from '#shared/programs/chats'
import type { AgentStatus } from '#shared/programs/harness'
import type {
  ChangedFile,
  CommitRange,
  GitActionRequest,
  GitActionResult,
  GitDiffRecord,
  GitStatusSnapshot,
  ListedComment,
  ParallelPaneView,
  UnreleasedWork,
} from '#shared/project/git'
import type { TaskRecord } from '#shared/team/tasks'
import type { Pane } from '#shared/window/state'
import { ChangesView } from './changes/changes-view.tsx'
import { LineReview } from './changes/line-review.tsx'
import { diffKey, useChanges } from './changes/store.ts'
import { initChangesTriggers } from './changes/triggers.ts'
import { mayClosePane } from './copies/may-close.ts'
import { PaneCopyBadge } from './copies/pane-copy-badge.tsx'
import { startParallelSync } from './copies/store.ts'
import { WorktreeForm } from './worktrees/worktree-form.tsx'

const root = '/app/web'
const snapshot = (more: Partial<GitStatusSnapshot> = {}): GitStatusSnapshot => ({
  root,
  repo: true,
  hasCommits: true,
  files: [],
  revision: 'r',
  ts: Date.now(),
  ...more,
})
const record = (diffRevision: string): GitDiffRecord => ({
  ok: true,
  path: 'a',
  staged: false,
  diff: '',
  revision: 'r',
  fileRevision: 'f',
  diffRevision,
})
const type = (field: HTMLElement, value: string) => fireEvent.change(field, { target: { value } })

beforeEach(() => {
  vi.useFakeTimers()
  useChanges.setState(useChanges.getInitialState())
})
afterEach(() => void vi.useRealTimers())

test('who refreshes while the list is being read gets a later one, and a diff that was read before is read again', async () => {
  const revisions = ['r1', 'r2', 'r3']
  const gitStatus = vi.fn(
    () =>
      new Promise<GitStatusSnapshot>((resolve) => setTimeout(resolve, 50, snapshot({ revision: revisions.shift() }))),
  )
  const gitDiff = vi.fn(async () => record('new'))
  gitDiff.mockImplementationOnce(() => new Promise((resolve) => setTimeout(resolve, 200, record('old'))))
  fakeBridge({ gitStatus, gitDiff })
  const { refresh, loadDiff, select } = useChanges.getState()
  select(root, 'gone')
  const read = loadDiff(root, 'a', false)
  void refresh(root)
  await vi.advanceTimersByTimeAsync(20)
  const shown = [refresh(root), refresh(root)].map((next) =>
    next.then(() => useChanges.getState().byRoot[root]?.revision),
  )
  await vi.runAllTimersAsync()
  expect(await Promise.all(shown)).toEqual(['r2', 'r2'])
  await read
  const { diffs, selected } = useChanges.getState()
  expect([gitStatus.mock.calls.length, selected[root]]).toEqual([2, undefined])
  expect(diffs[diffKey(root, 'a', false)]?.diffRevision).toBe('new')
})

test('edits refresh the folder once, 700 ms after the last; the end of a turn after 300 ms; other tools never', async () => {
  const gitStatus = vi.fn(async () => snapshot())
  fakeBridge({ gitStatus })
  onTestFinished(initChangesTriggers())
  const refreshesAfter = async (ms: number, status: ChatTurn['status'], ...tools: string[]) => {
    const turns = [{ id: 't', status, items: tools.map((name) => ({ kind: 'tool', name, done: true })) }]
    useChatSessions.setState({ metas: { c: { cwd: root } as ChatMeta }, views: { c: { turns } as ChatViewRecord } })
    await vi.advanceTimersByTimeAsync(ms)
    return gitStatus.mock.calls.length
  }
  expect(await refreshesAfter(1000, 'working', 'Read')).toBe(0)
  expect(await refreshesAfter(600, 'working', 'Read', 'Edit')).toBe(0)
  expect(await refreshesAfter(699, 'working', 'Read', 'Edit', 'Write', 'Read')).toBe(0)
  expect(await refreshesAfter(1000, 'working', 'Read', 'Edit', 'Write', 'Read')).toBe(1)
  expect(await refreshesAfter(300, 'ok')).toBe(2)
  expect(await refreshesAfter(1000, 'ok')).toBe(2)
})

test('the panel counts its own folder, reads only an old list anew, and allows nothing without a revision', async () => {
  const files = ['web/a', 'webs/b'].map(
    (path) => ({ path, status: 'modified', staged: true, unstaged: false, add: 2 }) as const,
  )
  const gitStatus = vi.fn(async () => snapshot({ files, revision: undefined }))
  fakeBridge({ gitStatus, gitAction: vi.fn() })
  useChanges.setState({ byRoot: { [root]: snapshot({ files, prefix: 'web', ts: Date.now() - 3000 }) } })
  const view = <ChangesView root={root} onClose={() => {}} />
  const page = await renderPage(view)
  const totals = () => page.querySelector('header .changes-counts')?.textContent?.trim()
  expect([totals(), gitStatus.mock.calls.length, isDisabled(button('Push…'))]).toEqual(['1 +2', 0, false])
  await press(/Показать весь репозиторий/)
  expect(totals()).toBe('2 +4')

  await renderPage(null)
  vi.advanceTimersByTime(3000)
  await renderPage(view)
  expect([gitStatus.mock.calls.length, isDisabled(button('Push…'))]).toEqual([1, true])
})

test('where git would run programs of the repository, the user says here that he trusts it, and sees the changes', async () => {
  const files = [{ path: 'a', status: 'modified', staged: false, unstaged: true }] as const
  const answers = [false, true]
  const gitTrust = vi.fn(async () => answers.shift() ?? false)
  const gitStatus = vi.fn(async () => snapshot({ files: [...files] }))
  fakeBridge({ gitStatus, gitTrust, gitAction: vi.fn() })
  const refused = snapshot({ error: 'В .git/config проекта есть команды', needsTrust: true, revision: undefined })
  useChanges.setState({ byRoot: { [root]: refused } })
  const page = await renderPage(<ChangesView root={root} onClose={() => {}} />)
  expect(page.textContent).not.toContain('Обновите список')
  await press('Доверять папке…')
  expect(gitStatus).not.toHaveBeenCalled()
  await press('Доверять папке…')
  expect(page.querySelector('header .changes-counts')?.textContent?.trim()).toBe('1')
})

test('before a push the user reads into which branch it goes, if that has another name', async () => {
  const status = snapshot({ branch: 'feature', upstream: 'origin/main' })
  fakeBridge({ gitStatus: async () => status, gitAction: vi.fn() })
  useChanges.setState({ byRoot: { [root]: status } })
  await renderPage(<ChangesView root={root} onClose={() => {}} />)
  const question = async () => {
    await press('Push…')
    return screen.getByRole('alert').textContent
  }
  expect(await question()).toContain('Ветка feature связана с origin/main: коммиты попадут прямо туда.')
  await act(async () => useChanges.setState({ byRoot: { [root]: { ...status, upstream: 'origin/feature' } } }))
  expect(await question()).toContain('Опубликовать текущую ветку в настроенный remote?')
})

test('what the user confirms is done to what he saw when he was asked', async () => {
  const status = snapshot({ branch: 'main' })
  const gitAction = vi.fn(async () => ({ ok: true }))
  fakeBridge({ gitStatus: async () => status, gitAction })
  useChanges.setState({ byRoot: { [root]: status } })
  await renderPage(<ChangesView root={root} onClose={() => {}} />)
  await press('Push…')
  await act(async () =>
    useChanges.setState({ byRoot: { [root]: { ...status, revision: 'later', branch: 'release' } } }),
  )
  await press('Подтвердить')
  expect(gitAction).toHaveBeenLastCalledWith({ root, revision: 'r', branch: 'main', action: { kind: 'push' } })
})

test.each<[ChangedFile['status'], boolean, boolean]>([
  ['untracked', false, true],
  ['added', false, true],
  ['added', true, false],
  ['renamed', false, true],
  ['renamed', true, false],
  ['modified', false, false],
])(
  'whoever takes back a file that is %s (staged: %s) is told whether it will be deleted',
  async (status, staged, told) => {
    const files: ChangedFile[] = [{ path: 'a', status, staged, unstaged: true }]
    const gitDiff = async () => record('text')
    fakeBridge({ gitAction: vi.fn(), gitDiff, gitStatus: async () => snapshot({ files }) })
    await renderPage(<ChangesView root={root} onClose={() => {}} />)
    await act(async () => useChanges.getState().select(root, 'a'))
    await press('Отменить файл…')
    expect(screen.getByText(/^Отменить изменения a\?/).textContent?.includes('файл будет удалён')).toBe(told)
  },
)

test('a conflict whose marks are still in the file counts as resolved only after a question', async () => {
  const files: ChangedFile[] = [{ path: 'a', status: 'conflict', staged: false, unstaged: true }]
  const gitAction = vi.fn(async () => ({ ok: true }))
  const gitDiff = vi.fn(async () => ({ ...record('marked'), diff: '@@ -1 +1,2 @@\n+<<<<<<< HEAD\n one\n' }))
  fakeBridge({ gitAction, gitDiff, gitStatus: async () => snapshot({ files }) })
  await renderPage(<ChangesView root={root} onClose={() => {}} />)
  await act(async () => useChanges.getState().select(root, 'a'))
  await press('В индекс')
  screen.getByText(/^В файле a остались метки конфликта/)
  expect(gitAction).not.toHaveBeenCalled()
  gitDiff.mockResolvedValue(record('resolved'))
  await act(() => useChanges.getState().refresh(root))
  await press('В индекс')
  expect(gitAction).toHaveBeenCalledOnce()
})

test('the panel of a task begins with what the task brings, and a commit of the history can be looked into', async () => {
  const gitCommitted = vi.fn(async (_root: string, { to }: CommitRange) => ({
    files: [{ path: `${to}.txt`, status: 'added', staged: false, unstaged: false } as const],
  }))
  const gitLog = async () => [{ hash: 'old', short: 'old', author: '', ts: 1, subject: 'Раньше' }]
  const files = [{ path: 'loose', status: 'untracked', staged: false, unstaged: true } as const]
  fakeBridge({ gitStatus: async () => snapshot({ files }), gitAction: vi.fn(), gitLog, gitCommitted })
  const result = { root: '/app', range: { from: 'base', to: 'head' }, targetBranch: 'main', accepted: false }
  const page = await renderPage(<ChangesView root={root} result={result} onClose={() => {}} />)
  expect(page.textContent).toContain('Это «Принять» внесёт в ветку main.')
  expect(page.textContent).toContain('Ещё не закоммичено: 1 файл.')
  expect(gitCommitted).toHaveBeenLastCalledWith('/app', result.range)

  await act(async () => screen.getByRole('radio', { name: 'Рабочая копия' }).click())
  await press('История')
  await press(/Раньше/)
  expect(gitCommitted).toHaveBeenLastCalledWith(root, { to: 'old' })
  await press('К изменениям')
  expect(screen.queryByRole('button', { name: 'К изменениям' })).toBeNull()
})

test('a comment sent again keeps its id, and one whose diff has moved keeps its text', async () => {
  const reviewAdd = vi.fn().mockRejectedValue(new Error('Git занят'))
  fakeBridge({ reviewAdd })
  const anchor = {
    path: 'a',
    staged: false,
    side: 'old',
    line: 3,
    revision: 'r',
    fileRevision: 'f',
    diffRevision: 'd',
  } as const
  const picked = { anchor, quote: 'было' }
  const show = (diffRevision: string, diff = '@@') =>
    renderPage(
      <LineReview root={root} path="a" record={{ ...record(diffRevision), diff }} picked={picked} onClear={() => {}} />,
    )
  await show('d')
  const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Замечание к строке 3 (старая)' })
  type(field, 'раз')
  await press('Сохранить замечание')
  await press('Сохранить замечание')
  type(field, 'два')
  await press('Сохранить замечание')
  const [first, again, edited] = reviewAdd.mock.calls.map(([, { id }]) => id)
  expect([again === first, edited === first]).toEqual([true, false])

  expect((await show('moved')).textContent).toContain('Diff изменился. Выберите строку заново')
  expect([field.value, isDisabled(button('Сохранить замечание'))]).toEqual(['два', true])

  // The agent has committed the file.
  await show('none', '')
  await press('Сохранить замечание')
  expect(reviewAdd).toHaveBeenLastCalledWith(root, expect.objectContaining({ text: 'два', ...picked }))
})

test('comments go into the draft of the agent, however many there are', async () => {
  const anchor = { path: 'a', staged: false, side: 'old', line: 3 }
  const comment = { anchor, quote: 'было', text: 'почему?' } as ListedComment
  const reviewFeedback = vi.fn(async (_: string, ids: string[]) => `замечаний: ${ids.length}`)
  fakeBridge({
    reviewList: async () => Array.from({ length: 101 }, (_, id) => ({ ...comment, id: `${id}` })),
    reviewFeedback,
  })
  await renderPage(<LineReview root={root} chatId="c" path="a" record={record('d')} onClear={() => {}} />)
  await press('В черновик агенту (101)')
  expect(useChatSessions.getState().drafts.c).toBe('замечаний: 100\n\nзамечаний: 1')
})

test('the badge follows the release, asks for one only when none runs, and stops showing old news', async () => {
  const paneSubmit = vi.fn(async () => ({ ok: false as const, reason: 'открыт список' }))
  const bridge = fakeBridge({ paneSubmit, parallelInstructions: async () => 'Сначала прочти.' })
  onTestFinished(startParallelSync())
  const page = await renderPage(<PaneCopyBadge pane={{ id: 'p', title: '', agent: 'claude' }} />)
  const become = (view: Partial<ParallelPaneView>) =>
    act(() => bridge.emit('onParallelState', [{ paneId: 'p', inCopy: true, at: Date.now(), ...view }]))

  become({ phase: 'queued', position: 2 })
  await press('в очереди · 2')
  become({ phase: 'failed' })
  await press('не выкатилось')
  expect(paneSubmit.mock.calls).toEqual([['p', 'Выпусти свою работу на прод.\n\nСначала прочти.', false, true]])
  expect(screen.getByRole('alertdialog').textContent).toContain('Просьба о выпуске не отправлена: открыт список')
  await press('Закрыть')

  for (const [inCopy, later] of [
    [true, 'своя копия'],
    [false, ''],
  ] as const) {
    become({ phase: 'released', inCopy })
    act(() => vi.advanceTimersByTime(29 * 60_000))
    expect(page.textContent).toBe('выпущено ✓')
    act(() => vi.advanceTimersByTime(2 * 60_000))
    expect(page.textContent).toBe(later)
  }
})

test.each(['queued', 'conflict', 'deploy'] as const)(
  'a release that is %s tells how the others get their turn',
  async (phase) => {
    const bridge = fakeBridge({})
    onTestFinished(startParallelSync())
    await renderPage(<PaneCopyBadge pane={{ id: 'p', title: '', agent: 'codex' }} />)
    act(() => bridge.emit('onParallelState', [{ paneId: 'p', inCopy: true, phase }]))
    fireEvent.pointerEnter(screen.getByRole('button'))
    act(() => vi.advanceTimersByTime(1000))
    expect(screen.getByRole('tooltip').textContent).toContain('напишите ему: «Освободи очередь выпуска»')
  },
)

test('an agent without a copy says so in its header; where there can be none, only when it has a neighbour', async () => {
  const paneSubmit = vi.fn()
  const bridge = fakeBridge({ paneSubmit, parallelInstructions: async () => '' })
  onTestFinished(startParallelSync())
  const pane: Pane = { id: 'p', title: '', agent: 'claude' }
  const page = await renderPage(<PaneCopyBadge pane={pane} />)
  const become = (view: Partial<ParallelPaneView>) =>
    act(() => bridge.emit('onParallelState', [{ paneId: 'p', inCopy: false, ...view }]))
  const workWith = (...panes: Pane[]) =>
    act(() => {
      const workspace = { id: 'w', name: '', root: '/app', layout: null, createdAt: 0, updatedAt: 0 }
      useStore.setState({ workspaces: [{ ...workspace, panes: [pane, ...panes] }] })
    })

  workWith()
  become({ noCopy: { reason: 'eslint', failed: true } })
  await press('без своей копии')
  become({ noCopy: { reason: 'папка не под git', failed: false } })
  expect(page.textContent).toBe('')
  workWith({ id: 'q', title: '', agent: 'codex', cwd: '/app/' }, { id: 's', title: '', agent: 'shell' })
  await press('общая папка')
  expect(paneSubmit).not.toHaveBeenCalled()
  workWith({ id: 'q', title: '', agent: 'codex', cwd: '/elsewhere' })
  expect(page.textContent).toBe('')
})

test('a pane is closed without a question unless its work is in its copy alone', async () => {
  const parallelUnreleased = vi.fn(async (): Promise<UnreleasedWork[]> => [])
  const bridge = fakeBridge({ parallelUnreleased })
  onTestFinished(startParallelSync())
  expect(await mayClosePane('p')).toBe(true)
  act(() => bridge.emit('onParallelState', [{ paneId: 'p', inCopy: true }]))
  expect(await mayClosePane('p')).toBe(true)

  parallelUnreleased.mockResolvedValue([{ paneId: 'p', amount: { files: 2, commits: 1 } }])
  for (const [answer, expected] of [
    ['Отмена', false],
    ['Закрыть панель', true],
  ] as const) {
    let may: ReturnType<typeof mayClosePane> = false
    await act(async () => {
      may = mayClosePane('p')
    })
    expect(screen.getByRole('alertdialog').textContent).toContain('2 файла и 1 сохранение')
    await press(answer)
    expect(await may).toBe(expected)
  }
})

test('the question before a pane closes names what the user has not saved in its copy, beside what is not released', async () => {
  const bridge = fakeBridge({ parallelUnreleased: async () => [{ paneId: 'p', amount: { files: 2, commits: 1 } }] })
  onTestFinished(startParallelSync())
  const path = '/app-worktrees/p-1/cart.ts'
  useFiles.setState({ docs: { [path]: { path, text: 'mine', saved: '', mtime: 1 } } })
  onTestFinished(() => useFiles.setState({ docs: {} }))
  act(() => bridge.emit('onParallelState', [{ paneId: 'p', inCopy: true, copyPath: '/app-worktrees/p-1' }]))
  await act(async () => void mayClosePane('p'))
  expect(screen.getByRole('alertdialog').textContent).toMatch(/вне папки проекта: cart\.ts\..*2 файла и 1 сохранение/s)
  await press('Отмена')
})

test('before a browser closes, its web pages are asked', async () => {
  const browserMayLeavePages = vi.fn().mockResolvedValueOnce(false).mockRejectedValueOnce(new Error('gone'))
  fakeBridge({ browserMayLeavePages })
  useStore.setState({ workspaces: [workspace('w', [pane('web', { agent: 'browser' })])] })
  expect([await mayClosePane('web'), await mayClosePane('web')]).toEqual([false, true])
})

test('the question about an agent at work does not wait for Git, whose answer joins it', async () => {
  let answer = (_: UnreleasedWork[]) => {}
  const parallelUnreleased = () => new Promise<UnreleasedWork[]>((resolve) => (answer = resolve))
  const bridge = fakeBridge({ parallelUnreleased })
  onTestFinished(startParallelSync())
  useStore.setState({ workspaces: [workspace('w', [pane('busy', { agent: 'claude', title: 'Claude' })])] })
  useAgentStatusStore.getState().applyAll([{ paneId: 'busy', status: 'working', event: '', ts: 1 }])
  act(() => bridge.emit('onParallelState', [{ paneId: 'busy', inCopy: true }]))
  await act(async () => void mayClosePane('busy'))
  const question = screen.getByRole('alertdialog')
  expect(question.textContent).not.toContain('файл')
  await act(async () => answer([{ paneId: 'busy', amount: { files: 2, commits: 0 } }]))
  expect(question.textContent).toContain('«Claude»: 2 файла')
  await press('Отмена')
})

test('an agent that gets a task while Git is asked about its copy is not closed without a question', async () => {
  let answer = (_: UnreleasedWork[]) => {}
  const parallelUnreleased = () => new Promise<UnreleasedWork[]>((resolve) => (answer = resolve))
  const bridge = fakeBridge({ parallelUnreleased, ptyJob: async () => '' })
  onTestFinished(startParallelSync())
  useStore.setState({ workspaces: [workspace('w', [pane('late', { agent: 'claude', title: 'Claude' })])] })
  const become = (status: AgentStatus) =>
    useAgentStatusStore.getState().applyAll([{ paneId: 'late', status, event: '', ts: 1 }])
  become('idle')
  act(() => bridge.emit('onParallelState', [{ paneId: 'late', inCopy: true }]))
  let may: ReturnType<typeof mayClosePane> = false
  await act(async () => {
    may = mayClosePane('late')
  })
  expect(screen.queryByRole('alertdialog')).toBeNull()
  become('working')
  await act(async () => answer([]))
  expect(screen.getByRole('alertdialog').textContent).toContain('Claude ещё работает. Закрыть?')
  await press('Отмена')
  expect(await may).toBe(false)
})

test.each<[string, Partial<Pane>, AgentStatus | undefined, string | undefined, string]>([
  ['an agent at work', { agent: 'claude', title: 'Claude' }, 'working', '', 'Claude ещё работает. Закрыть?'],
  [
    'an agent at work with the training that it watches over',
    { agent: 'claude', title: 'Claude' },
    'working',
    'python',
    'В панели «Claude» ещё выполняется python.\nClaude ещё работает. Закрыть?',
  ],
  [
    'an agent that asks',
    { agent: 'codex', title: 'Касса' },
    'waiting',
    '',
    'Codex в панели «Касса» ждёт вас. Закрыть?',
  ],
  ['an agent at rest', { agent: 'claude' }, 'idle', '', ''],
  [
    'the shell that an agent has left',
    { agent: 'claude', title: 'Claude' },
    'idle',
    'vim',
    'В панели «Claude» ещё выполняется vim. Закрыть?',
  ],
  [
    'a command of the user’s own',
    { agent: 'custom', customCommand: 'ssh prod', title: 'prod' },
    'idle',
    'ssh',
    'В панели «prod» ещё выполняется ssh. Закрыть?',
  ],
  [
    'a shell with a program',
    { title: 'Терминал 2' },
    undefined,
    'vim',
    'В панели «Терминал 2» ещё выполняется vim. Закрыть?',
  ],
  [
    'a shell of which nobody can tell what runs there',
    { title: 'Терминал 2' },
    undefined,
    undefined,
    'Не удалось узнать, выполняется ли что-нибудь в панели «Терминал 2». Закрыть?',
  ],
  ['a shell at its prompt', {}, undefined, '', ''],
])('closing %s', async (_, more, status, program, question) => {
  fakeBridge({ ptyJob: async () => program })
  useStore.setState({ workspaces: [workspace('w', [pane('own', more)])] })
  useAgentStatusStore.getState().applyAll(status ? [{ paneId: 'own', status, event: '', ts: 1 }] : [])
  let may: ReturnType<typeof mayClosePane> = false
  await act(async () => {
    may = mayClosePane('own')
  })
  expect(screen.queryByRole('alertdialog')?.querySelector('p')?.textContent ?? '').toBe(question)
  if (question) await press('Отмена')
  expect(await may).toBe(!question)
})

test.each<[AgentStatus, string]>([
  ['idle', '«Перепиши корзину так, чтобы». Закрыть?'],
  ['waiting', '«Перепиши корзину так, чтобы».\nClaude ждёт вас. Закрыть?'],
])('what was begun for an agent (%s) goes with its pane only after a question', async (status, question) => {
  fakeBridge({ paneDraft: async () => ({ text: 'Перепиши корзину так, чтобы', shown: '' }) })
  useStore.setState({ workspaces: [workspace('w', [pane('own', { agent: 'claude', title: 'Claude' })])] })
  useAgentStatusStore.getState().applyAll([{ paneId: 'own', status, event: '', ts: 1 }])
  let may: ReturnType<typeof mayClosePane> = false
  await act(async () => {
    may = mayClosePane('own')
  })
  expect(screen.getByRole('alertdialog').textContent).toContain(question)
  await press('Отмена')
  expect(await may).toBe(false)
})

test('worktrees made before a failure get their panes, and the choices are there at the next opening', async () => {
  const created = [{ path: '/w/1', branch: 'feat/x-1', terminalCwd: '/w/1/web' }]
  fakeBridge({
    gitInfo: async () => ({ repo: true, hasCommits: true }),
    gitCreateWorktrees: async () => ({ ok: false, created, error: 'диск полон' }),
  })
  const props = { root, onCreate: vi.fn(), onClose: vi.fn(), onClosePanesAt: () => 0 }
  const page = await renderPage(<WorktreeForm {...props} />)
  type(screen.getByRole('spinbutton'), '25')
  type(screen.getByRole('textbox'), 'feat/x-')
  await press('Создать 16')
  expect(page.textContent).toContain('Создано 1 из 16. диск полон')
  expect(props.onCreate.mock.calls).toEqual([['claude', [{ cwd: '/w/1/web', title: 'x-1' }]]])
  expect(props.onClose).not.toHaveBeenCalled()

  await renderPage(null)
  const again = await renderPage(<WorktreeForm {...props} />)
  expect(again.textContent).toContain('feat/x-3, feat/x-4, …')
  // Not every program takes other letters in a branch's name.
  type(screen.getByRole('textbox'), 'корзина-')
  expect(again.textContent).toContain('Будут созданы ветки: 1, 2, 3, 4, …')
})

test('an emptied number of worktrees waits for the next digit', async () => {
  fakeBridge({ gitInfo: async () => ({ repo: true, hasCommits: true }) })
  await renderPage(<WorktreeForm root={root} onCreate={vi.fn()} onClose={vi.fn()} onClosePanesAt={() => 0} />)
  const field = screen.getByRole<HTMLInputElement>('spinbutton')
  type(field, '')
  type(field, `${field.value}5`)
  button('Создать 5')
})

test('a worktree is named by whose work lies in it, and that of a closed pane can be gone on with', async () => {
  const copy = (name: string) => ({
    path: `/app-worktrees/${name}`,
    branch: name,
    isMain: false,
    detached: false,
    locked: false,
  })
  const items = [copy('p-1'), copy('p-2'), copy('t-1')]
  const gitRemoveWorktree = vi.fn()
  fakeBridge({
    gitInfo: async () => ({ repo: true, hasCommits: true }),
    gitListWorktrees: async () => ({ ok: true, items }),
    gitStatus: async () => snapshot(),
    gitCheckRemoval: async () => ({ ok: true }),
    parallelList: async () => [
      { paneId: 'p', inCopy: true, copyPath: '/app-worktrees/p-1/web' },
      { paneId: 'q', inCopy: true, copyPath: '/app-worktrees/p-2', closed: 'Оплата' },
    ],
    parallelUnreleased: async () => [{ paneId: 'q', amount: { files: 3, commits: 0 } }],
    tasksList: async () => [{ title: 'Вход', workspace: { worktree: '/app-worktrees/t-1' } }] as TaskRecord[],
    gitRemoveWorktree,
  })
  const props = { root, onCreate: vi.fn(), onClose: vi.fn(), onClosePanesAt: () => 0 }
  const page = await renderPage(<WorktreeForm {...props} />)
  const rows = [...page.querySelectorAll('article')].map((row) => row.querySelector('p')?.textContent)
  expect(rows).toEqual([
    'Окно «Без имени» всё выпущено или на сервере',
    'Закрытое окно «Оплата» не выпущено: 3 файла',
    'Задача «Вход» ',
  ])
  fireEvent.click(screen.getAllByRole('button', { name: '🗑 Удалить' })[1]!)
  await vi.waitFor(() =>
    expect(screen.getByRole('alertdialog').textContent).toContain('Закрытое окно «Оплата», не выпущено: 3 файла'),
  )
  await press('Отмена')
  expect(gitRemoveWorktree).not.toHaveBeenCalled()
  await press('Продолжить')
  expect(props.onCreate.mock.calls).toEqual([['claude', [{ cwd: '/app-worktrees/p-2', title: 'Оплата' }]]])
})

/** A list with one worktree, as its dialog shows it. */
async function showWorktree(answers: Parameters<typeof fakeBridge>[0]) {
  const item = { path: '/app-worktrees/x', branch: '', isMain: false, detached: true, locked: false }
  const closePanes = vi.fn(() => 0)
  fakeBridge({
    gitInfo: async () => ({ repo: true, hasCommits: true }),
    gitListWorktrees: async () => ({ ok: true, items: [item] }),
    gitStatus: async () => snapshot(),
    gitHiddenWork: async () => [],
    parallelList: async () => [],
    tasksList: async () => [],
    ...answers,
  })
  await renderPage(<WorktreeForm root={root} onCreate={vi.fn()} onClose={vi.fn()} onClosePanesAt={closePanes} />)
  return closePanes
}
const isRefused = (why: string) => vi.waitFor(() => expect(screen.getByRole('alert').textContent).toContain(why))
const isAsked = (what: string) => vi.waitFor(() => expect(screen.getByRole('alertdialog').textContent).toContain(what))

test('a worktree with work goes only by force, and whoever removes it is asked anew when its agent has done more', async () => {
  const files: ChangedFile[] = []
  const write = (path: string) => files.push({ path, status: 'untracked', staged: false, unstaged: true })
  const commits = ['1a2b3c4 Вход']
  const gitRemoveWorktree = vi.fn(async () => ({ ok: true as const, branchDeleted: false }))
  await showWorktree({
    gitStatus: async () => snapshot({ files: [...files] }),
    gitHiddenWork: async () => ['.claude/skills/demo'],
    gitCheckRemoval: async (_, { force }) =>
      force ? { ok: true, commits: [...commits] } : { ok: false, error: 'есть коммиты вне веток' },
    gitRemoveWorktree,
  })
  await press('🗑 Удалить')
  await isRefused('есть коммиты вне веток')
  write('a.ts')
  await press('🗑 Удалить')
  await isRefused('незакоммиченные изменения (1)')
  await press('Удалить принудительно')
  await isAsked('коммиты вне веток (1): 1a2b3c4 Вход')
  write('b.ts')
  await press('Удалить')
  await isAsked('(3): a.ts, b.ts, .claude/skills/demo')
  commits.unshift('5d6e7f8 Оплата')
  await press('Удалить')
  await isAsked('(2): 5d6e7f8 Оплата, 1a2b3c4 Вход')
  expect(gitRemoveWorktree).not.toHaveBeenCalled()
  await press('Удалить')
  await vi.waitFor(() => expect(gitRemoveWorktree).toHaveBeenCalledOnce())
})

test('the terminals of a worktree that can’t be removed stay open', async () => {
  const gitCheckRemoval = vi.fn(async () => ({ ok: false as const, error: 'защищена' }))
  gitCheckRemoval.mockResolvedValueOnce({ ok: true, commits: [] } as never)
  const closePanes = await showWorktree({ gitCheckRemoval })
  await press('🗑 Удалить')
  await press('Удалить')
  await isRefused('защищена')
  expect(closePanes).not.toHaveBeenCalled()
})

test.each([
  { unread: 'files', answers: { gitStatus: async () => snapshot({ error: 'не прочитано' }) }, commits: [] },
  { unread: 'commits', answers: {}, commits: undefined },
])('whoever removes a worktree by force is told that its $unread could not be read', async ({ answers, commits }) => {
  await showWorktree({
    ...answers,
    gitCheckRemoval: async () => ({ ok: true, commits }),
    gitRemoveWorktree: async () => ({ ok: false, error: 'отказ' }),
  })
  await press('🗑 Удалить')
  await press('Удалить')
  await press('Удалить принудительно')
  await isAsked('узнать не удалось')
  await press('Отмена')
})

test('all that the list shows goes into the index in parts, without conflicts, secrets and other repositories', async () => {
  const of = (path: string, more: Partial<ChangedFile> = {}): ChangedFile => ({
    path,
    status: 'modified',
    staged: false,
    unstaged: true,
    ...more,
  })
  const many = Array.from({ length: 1200 }, (_, at) => of(`f${at}`))
  const files = [
    ...many,
    of('both', { status: 'conflict' }),
    of('lib', { changedInside: true }),
    of('nested/'),
    of('.env', { status: 'untracked', isPrivate: true }),
    // Taken out of git by the user, and still on the disk.
    of('notes', { status: 'untracked', staged: true }),
  ]
  let revision = 0
  const gitAction = vi.fn(async () => ({ ok: true }))
  fakeBridge({ gitAction, gitStatus: async () => snapshot({ files, revision: `r${++revision}` }) })
  await renderPage(<ChangesView root={root} onClose={() => {}} />)
  expect(button('Коммит').getAttribute('aria-description')).toMatch('Сначала разрешите конфликты')
  await press('Всё в индекс')
  const sent = (gitAction.mock.calls as unknown as [GitActionRequest][]).map(([{ revision, action }]) => [
    revision,
    'paths' in action && action.paths.length,
  ])
  expect(sent).toEqual([
    ['r1', 1000],
    ['r2', 200],
  ])

  screen.getByText(/«Всё в индекс» пропустит файлы, которым не место в коммите: \.env/)

  act(() => useChanges.getState().select(root, '.env'))
  expect(isDisabled(button('В индекс'))).toBe(false)
  act(() => useChanges.getState().select(root, 'lib'))
  expect(button('В индекс').getAttribute('aria-description')).toMatch('Это отдельный репозиторий')
})

test('the list follows changes of files and commits while it is shown, and rests between them', async () => {
  const gitStatus = vi.fn(async () => snapshot({ toplevel: '/app', gitDir: '/app/.git' }))
  const main = fakeBridge({ gitStatus, fsWatch: async () => {}, fsUnwatch: async () => {} })
  await renderPage(<ChangesView root={root} onClose={() => {}} />)
  const readsAfter = async (ms: number, ...places: string[]) => {
    gitStatus.mockClear()
    for (const place of places) main.emit('onFsChanged', { root: place, paths: [place], ts: 1 })
    await act(() => vi.advanceTimersByTimeAsync(ms))
    return gitStatus.mock.calls.length
  }
  // What changed before it was watched.
  expect(await readsAfter(5000)).toBe(1)
  expect(await readsAfter(699, '/app', '/app')).toBe(0)
  expect(await readsAfter(1, '/app/.git', '/elsewhere')).toBe(1)
  expect(await readsAfter(10_000, '/app/.git')).toBe(1)
  await renderPage(null)
  expect(await readsAfter(10_000, '/app')).toBe(0)

  // The user makes the repository that the panel asks for.
  gitStatus.mockImplementation(async () => snapshot({ repo: false }))
  await renderPage(<ChangesView root={root} onClose={() => {}} />)
  expect(await readsAfter(10_000)).toBe(1)
  expect(await readsAfter(1000, `${root}/.git`)).toBe(1)
})

test('a click meets its button also while the list is being read anew', async () => {
  const files = [{ path: 'a', status: 'modified', staged: false, unstaged: true }] as const
  const gitDiff = vi.fn(async () => record('new'))
  const gitStatus = async () => snapshot({ files: [...files], revision: 'r' })
  fakeBridge({ gitDiff, gitStatus, gitAction: async () => ({ ok: true }) })
  await renderPage(<ChangesView root={root} onClose={() => {}} />)
  await act(async () => useChanges.getState().select(root, 'a'))
  await act(async () => {})
  expect([isDisabled(button('Отменить файл…')), gitDiff.mock.calls.length]).toEqual([false, 1])
  gitDiff.mockImplementationOnce(() => new Promise(() => {}))
  await act(() => useChanges.getState().refresh(root))
  expect([isDisabled(button('Отменить файл…')), gitDiff.mock.calls.length]).toEqual([false, 2])
})

test('a commit that lacks its author asks for him, and is made in his name', async () => {
  const files = [{ path: 'a', status: 'added', staged: true, unstaged: false }] as const
  const gitAction = vi.fn(async () => ({ ok: true }) as GitActionResult)
  gitAction.mockResolvedValueOnce({ ok: false, error: 'Git не знает', lacksAuthor: true })
  fakeBridge({ gitAction, gitStatus: async () => snapshot({ files: [...files] }) })
  await renderPage(<ChangesView root={root} onClose={() => {}} />)
  type(screen.getByRole('textbox', { name: 'Сообщение коммита' }), 'x')
  await press('Коммит')
  type(screen.getByRole('textbox', { name: 'Имя' }), 'Аня')
  type(screen.getByRole('textbox', { name: 'Почта' }), 'a@b')
  await press('Сохранить и закоммитить')
  const kinds = (gitAction.mock.calls as unknown as [GitActionRequest][]).map(([{ action }]) => action.kind)
  expect([kinds, screen.queryByRole('form')]).toEqual([['commit', 'set-author', 'commit'], null])
})

/** Shows a change that is ready for its commit, whose hooks run until `end`. */
async function showStaged() {
  const files = [{ path: 'a', status: 'added', staged: true, unstaged: false }] as const
  let settle = (_: GitActionResult) => {}
  const gitAction = () => new Promise<GitActionResult>((resolve) => (settle = resolve))
  fakeBridge({ gitAction, gitStatus: async () => snapshot({ files: [...files] }) })
  await renderPage(<ChangesView root={root} onClose={() => {}} />)
  const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Сообщение коммита' })
  return { field, end: (result: GitActionResult) => act(async () => settle(result)) }
}

test('the next message may be begun while the hooks of a commit still run', async () => {
  const { field, end } = await showStaged()
  type(field, 'первый')
  await press('Коммит')
  type(field, 'второй')
  await end({ ok: true, committed: 'c1' })
  expect(field.value).toBe('второй')
  await press('Коммит')
  await end({ ok: true, committed: 'c2' })
  expect(field.value).toBe('')
})

test.each<GitActionResult>([
  { ok: false, error: 'хук отказал' },
  { ok: false, error: 'Git не знает автора', lacksAuthor: true },
])('whoever has left the changes meanwhile is told why there is no commit: $error', async (result) => {
  const { field, end } = await showStaged()
  type(field, 'первый')
  await press('Коммит')
  await renderPage(null)
  await end(result)
  expect(screen.getByRole('alertdialog', { name: /«web» не завершено/ }).textContent).toContain(result.error)
  await press('Закрыть')
})
