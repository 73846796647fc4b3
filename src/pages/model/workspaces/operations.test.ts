import { describe, expect, it } from 'vitest'
import { buildGrid, collectPaneIds, computeRects } from '#pages/model/layout'
import { openWindow, pane, workspace } from './testing.ts'

const UUID = '0195f0a0-1111-7222-8333-444455556666'

describe('workspaces', () => {
  it('are created whole, with nothing left to set after a pane starts', async () => {
    const { get, ws, sent } = await openWindow()
    const id = get().createWorkspace({
      name: '  ',
      root: '/p',
      panes: [
        { agent: 'claude', model: 'opus', effort: 'high' },
        { agent: 'browser', model: 'opus' },
      ],
    })
    const [claude, browser] = ws(id).panes
    expect(ws(id)).toMatchObject({ name: 'Без названия', folderSetupPending: false, activePaneId: claude?.id })
    expect(claude).toMatchObject({ model: 'opus', effort: 'high', agentSessionId: expect.any(String) })
    expect(claude?.conversationId).toMatch(/^c_[0-9a-f]{32}$/)
    expect(browser).toMatchObject({ title: 'Браузер', browser: { scope: 'workspace' } })
    expect(browser?.model).toBeUndefined()
    expect(sent).toEqual([`fresh ${claude?.id}`])
    get().openNewWorkspace()
    expect(get().workspaces.at(-1)).toMatchObject({ name: 'Новый воркспейс', folderSetupPending: true, layout: null })
  })

  it('leave the screen when they are removed or archived', async () => {
    const saved = { workspaces: [workspace('A', [pane('a')]), workspace('B', [pane('b', { agent: 'browser' })])] }
    const { get, sent, ws } = await openWindow(saved)
    get().addToMainCanvas('A', 'a')
    get().setWorkspaceArchived('A', true)
    expect([get().activeWorkspaceId, get().screen, get().mainCanvas]).toEqual(['B', 'workspace', []])
    expect(sent).toEqual(['detach b', 'kill a'])
    get().removeWorkspace('B')
    expect([get().activeWorkspaceId, get().screen]).toEqual([undefined, 'dashboard'])
    expect(sent.slice(2)).toEqual(['closeBrowser b', 'kill b', 'forget b'])
    get().setWorkspaceArchived('A', false)
    expect([get().activeWorkspaceId, get().screen, ws('A').archived]).toEqual(['A', 'workspace', false])
  })

  it('take a folder only while they have none in use', async () => {
    const { get, ws } = await openWindow({ workspaces: [workspace('A', [pane('a')])] })
    get().setWorkspaceRoot('A', '/other')
    expect(ws('A').root).toBe('/A')
    const id = get().createWorkspace({ name: 'N', root: '', panes: [] })
    expect(get().addPane(id, 'shell')).toBe('')
    get().setWorkspaceRoot(id, ' ')
    get().setWorkspaceRoot(id, '/library', true)
    get().setWorkspaceRoot(id, '/again', true)
    expect(ws(id)).toMatchObject({ root: '/library', folderSetupPending: true })
    get().setWorkspaceRoot(id, '/chosen')
    expect(ws(id)).toMatchObject({ root: '/chosen', folderSetupPending: false })
  })

  it('are named like their folder as soon as they are used, unless they have a name', async () => {
    const unnamed = { name: 'Новый воркспейс' }
    const old = { ...unnamed, root: '/lib/project-0195f0a0-1111-7222-8333-444455556666' }
    const { get, ws, nameByFolder } = await openWindow({
      workspaces: [workspace('A'), workspace('old', [pane('a')], old)],
    })
    nameByFolder()
    const [prepared, next, chosen] = [1, 2, 3].map(() => get().createWorkspace({ ...unnamed, root: '', panes: [] }))
    get().setWorkspaceRoot(prepared!, '/lib/project-0195f0a1', true)
    get().setWorkspaceRoot(next!, '/lib/project-0195f0a2', true)
    expect(ws(prepared!).name).toBe(unnamed.name)
    get().addPane(prepared!, 'shell')
    get().addPane(next!, 'shell')
    get().setWorkspaceRoot(chosen!, '/work/shop')
    const numbered = [2, 3].map((number) => `${unnamed.name} ${number}`)
    expect(get().workspaces.map(({ name }) => name)).toEqual(['A', unnamed.name, ...numbered, 'shop'])
  })

  it('are named, coloured and ordered', async () => {
    const { get, ws } = await openWindow({ workspaces: ['A', 'B', 'C'].map((id) => workspace(id)) })
    get().setWorkspaceEmoji('A', ' 👨‍👩‍👧 семья')
    get().setWorkspaceColors('A', { nameColor: ' #fff ', selColor: '#000' })
    get().setWorkspaceColors('A', { selColor: '' })
    get().renameWorkspace('A', ' ')
    expect(ws('A')).toMatchObject({ name: 'A', emoji: '👨‍👩‍👧', nameColor: '#fff', selColor: undefined })
    get().moveWorkspace('A', 'C', 'after')
    get().moveWorkspace('A', 'gone', 'after')
    expect(get().workspaces.map(({ id }) => id)).toEqual(['B', 'C', 'A'])
  })
})

describe('panes', () => {
  it('start like the last pane of the same program', async () => {
    const { get, paneOf, ws } = await openWindow({ workspaces: [workspace('A', [], { browserProfileId: 'work' })] })
    const first = get().addPane('A', 'claude', 'grid', undefined, ' Сервер ', undefined, {
      model: 'opus',
      effort: 'max',
    })
    get().setPaneAgentOpts('A', first, { accountId: 'second' })
    const next = get().addPane('A', 'claude', 'grid', undefined, undefined, undefined, { model: 'haiku' })
    expect(paneOf(first)?.title).toBe('Сервер')
    expect(paneOf(next)).toMatchObject({ title: 'Claude', model: 'haiku', effort: 'max', accountId: 'second' })
    expect(paneOf(get().addPane('A', 'shell'))?.accountId).toBeUndefined()
    get().addWorktreePanes('A', 'claude', [{ cwd: '/copy' }])
    const inCopy = { cwd: '/copy', model: 'haiku', effort: 'max', accountId: 'second' }
    expect(ws('A').panes.at(-1)).toMatchObject(inCopy)

    const opencode = paneOf(get().addPane('A', 'custom', 'grid', 'npx opencode'))
    expect(opencode).toMatchObject({ engineId: 'opencode', agentSessionId: expect.stringMatching(/^ses_/) })
    const other = paneOf(get().addPane('A', 'custom', 'grid', 'htop'))
    expect([other?.engineId, other?.agentSessionId]).toEqual([undefined, undefined])
    const web = (browser?: { profileId: string }) =>
      paneOf(get().addPane('A', 'browser', 'grid', '', '', browser))?.browser
    expect([web()?.profileId, web({ profileId: 'own' })?.profileId]).toEqual(['work', 'own'])
    expect(collectPaneIds(ws('A').layout).toSorted()).toEqual(
      ws('A')
        .panes.map(({ id }) => id)
        .toSorted(),
    )
  })

  it('stand where they were asked for', async () => {
    const { get, ws } = await openWindow({ workspaces: [workspace('A', [pane('a'), pane('b'), pane('c')])] })
    get().toggleMaximizedPane('A', 'c')
    const beside = get().addPane('A', 'shell', 'row', '', '', undefined, { nextTo: 'a', activate: false })
    expect(collectPaneIds(ws('A').layout)).toEqual(['a', beside, 'b', 'c'])
    expect(ws('A')).toMatchObject({ activePaneId: 'c', maximizedPaneId: 'c' })
    const last = get().addPane('A', 'shell', 'grid', '', '', undefined, { nextTo: 'a' })
    expect(collectPaneIds(ws('A').layout)).toEqual(['a', beside, 'b', 'c', last])
    expect([ws('A').activePaneId, ws('A').maximizedPaneId]).toEqual([last, undefined])
  })

  it.each([
    ['row', 300, 200],
    ['column', 600, 100],
  ] as const)('divide the place of another as a %s, and leave the rest alone', async (direction, w, h) => {
    const layout = buildGrid(['a', 'b', 'c', 'd'])
    const panes = ['a', 'b', 'c', 'd'].map((id) => pane(id))
    const { get, ws } = await openWindow({ workspaces: [workspace('A', panes, { layout, activePaneId: 'd' })] })
    const places = () => computeRects(ws('A').layout, 1200, 400, 0).panes.map(({ paneId, ...place }) => [paneId, place])
    const before = places()
    const fresh = get().addPane('A', 'shell', direction, '', '', undefined, { splits: direction })
    const now = Object.fromEntries(places())
    expect(Object.entries(now).slice(0, 2)).toEqual(before.slice(0, 2))
    expect(now[fresh]).toEqual({
      x: 1200 - (direction === 'row' ? 400 : 600),
      y: 400 - h,
      w: direction === 'row' ? 400 : w,
      h,
    })
    get().removePane('A', fresh)
    expect(places()).toEqual(before)
  })

  it('close up when one goes', async () => {
    const { get, ws, sent } = await openWindow({ workspaces: [workspace('A', [pane('a'), pane('b')])] })
    const fresh = get().addPane('A', 'claude')
    get().addToMainCanvas('A', fresh)
    get().removePane('A', fresh)
    expect(ws('A').activePaneId).toBe('b')
    expect(get().mainCanvas).toEqual([])
    expect(sent).toEqual([`fresh ${fresh}`, `forget ${fresh}`])
    get().removePane('A', 'a')
    get().removePane('A', 'b')
    expect(ws('A')).toMatchObject({ panes: [], layout: null, activePaneId: undefined })
  })

  it('take a conversation on by the account of the workspace, unless another one has it', async () => {
    const panes = [
      pane('a', { agent: 'claude', accountId: 'work' }),
      pane('b', { agent: 'codex', accountId: 'codex:work' }),
    ]
    const { get, paneOf } = await openWindow({ workspaces: [workspace('A', panes)] })
    const accountOf = (provider: 'claude' | 'codex', accountId?: string) =>
      paneOf(get().openAgentSession('A', provider, crypto.randomUUID(), '', '', '', { accountId }))?.accountId
    expect([accountOf('claude'), accountOf('codex')]).toEqual(['work', undefined])
    const switched = (...[agent, patch]: ['claude' | 'codex', object?]) => {
      get().switchPaneAgent('A', agent === 'claude' ? 'b' : 'a', agent, patch)
      return paneOf(agent === 'claude' ? 'b' : 'a')?.accountId
    }
    expect([switched('claude'), switched('codex'), switched('codex', { accountId: 'codex:own' })]).toEqual([
      'work',
      undefined,
      'codex:own',
    ])
    expect([accountOf('claude', 'own'), accountOf('codex', 'codex:own')]).toEqual(['own', 'codex:own'])
  })

  it('open a session once', async () => {
    const holder = pane('h', { agent: 'codex', agentSessionId: UUID })
    const saved = { workspaces: [workspace('A', [pane('a')]), workspace('B', [pane('b'), holder], { archived: true })] }
    const { get, ws, paneOf, sent } = await openWindow(saved)
    expect(get().openAgentSession('A', 'codex', UUID, 'x', 'c_1')).toBe('h')
    expect([get().activeWorkspaceId, ws('B').archived, ws('B').activePaneId]).toEqual(['B', false, 'h'])
    expect(paneOf('h')?.conversationId).toBe('c_1')
    get().setPoppedOut(['B'])
    get().setActiveWorkspace('A')
    expect(get().openAgentSession('A', 'codex', 'other', 'x', 'c_1')).toBe('h')
    expect([get().activeWorkspaceId, sent]).toEqual(['A', ['raise B']])

    get().toggleMaximizedPane('A', 'a')
    const opened = get().openAgentSession('A', 'opencode', 'ses_12345678')
    expect(paneOf(opened)).toMatchObject({ agent: 'custom', customCommand: 'opencode', engineId: 'opencode' })
    expect([ws('A').activePaneId, ws('A').maximizedPaneId]).toEqual([opened, undefined])
    expect(get().openAgentSession('A', 'opencode', 'ses_12345678')).toBe(opened)

    // A pane goes on with a copy of a chat's session, also in another account, until it begins another one.
    const copied = get().openAgentSession('A', 'claude', 'chat')
    get().bindCodexSession(copied, UUID, 'chat')
    get().bindCodexSession(copied, UUID)
    get().switchPaneAgent('A', copied, 'claude', { agentSessionId: UUID.replace(/^./, 'e'), accountId: 'second' })
    expect(get().openAgentSession('A', 'claude', 'chat')).toBe(copied)
    get().bindCodexSession(copied, UUID.replace(/^./, 'f'))
    expect(get().openAgentSession('A', 'claude', 'chat')).not.toBe(copied)
  })

  it('come and go with working copies', async () => {
    const { get, ws, sent } = await openWindow({ workspaces: [workspace('A', [pane('a'), pane('b')])] })
    get().addWorktreePanes('A', 'claude', [
      { cwd: 'C:\\Work\\One', title: 'one' },
      { cwd: 'C:/work/one/sub' },
      { cwd: 'C:/work/one2' },
    ])
    const titles = () => collectPaneIds(ws('A').layout).map((id) => ws('A').panes.find((one) => one.id === id)?.title)
    expect(titles()).toEqual(['a', 'one', 'Claude', 'Claude', 'b'])
    expect(get().removePanesUnderCwd('A', 'c:\\work\\one\\')).toBe(2)
    expect(titles()).toEqual(['a', 'Claude', 'b'])
    expect(sent.filter((message) => message.startsWith('kill'))).toHaveLength(2)
    expect(get().removePanesUnderCwd('A', '/')).toBe(0)
  })
})

describe('a pane that changes its program', () => {
  it('takes over only what the new program may have', async () => {
    const claude = pane('p', {
      agent: 'claude',
      title: 'Claude',
      model: 'opus',
      effort: 'high',
      agentSessionId: 'old',
      conversationId: 'c_1',
      permissionMode: 'bypassPermissions',
    })
    const { get, paneOf, sent } = await openWindow({
      workspaces: [workspace('A', [claude, pane('w', { agent: 'browser' })])],
    })
    get().switchPaneAgent('A', 'w', 'shell')
    get().switchPaneAgent('A', 'p', 'files')
    expect([paneOf('w')?.agent, paneOf('p')?.agent]).toEqual(['browser', 'claude'])

    get().switchPaneAgent('A', 'p', 'codex')
    expect(paneOf('p')).toMatchObject({ agent: 'codex', title: 'Codex', effort: 'high', conversationId: 'c_1' })
    expect([paneOf('p')?.model, paneOf('p')?.agentSessionId, paneOf('p')?.permissionMode]).toEqual([
      undefined,
      undefined,
      undefined,
    ])
    expect(sent.at(-1)).toBe('fresh p')

    get().switchPaneAgent('A', 'p', 'custom', { customCommand: 'opencode' })
    expect(paneOf('p')?.agentSessionId).toMatch(/^ses_/)
    get().switchPaneAgent('A', 'p', 'custom', { customCommand: 'opencode -s ses_1' })
    expect(paneOf('p')?.agentSessionId).toBeUndefined()
    get().switchPaneAgent('A', 'p', 'claude', { agentSessionId: UUID })
    expect([paneOf('p')?.agentSessionId, paneOf('p')?.customCommand, sent.at(-1)]).toEqual([
      UUID,
      undefined,
      'goes on p',
    ])
    get().switchPaneAgent('A', 'p', 'claude', { agentSessionId: UUID, resume: false })
    expect(sent.at(-1)).toBe('fresh p')
  })

  it('binds only sessions of its own program', async () => {
    const panes = [pane('x', { agent: 'codex' }), pane('o', { agent: 'custom', customCommand: 'opencode' }), pane('s')]
    const { get, paneOf, saves } = await openWindow({ workspaces: [workspace('A', panes)] })
    for (const id of ['x', 'o', 's'])
      for (const session of [UUID, 'ses_12345678', 'junk']) get().bindCodexSession(id, session)
    expect(panes.map(({ id }) => paneOf(id)?.agentSessionId)).toEqual([UUID, 'ses_12345678', undefined])
    expect(saves).toHaveLength(2)
  })

  it('is titled by hand or by itself', async () => {
    const { get, paneOf } = await openWindow({ workspaces: [workspace('A', [pane('a')])] })
    expect(get().autoTitlePane('A', 'a', '  Сборка \n сайта ')).toEqual({ applied: true, locked: false })
    expect(get().autoTitlePane('A', 'a', 'Сборка сайта')).toEqual({ applied: false, locked: false })
    get().renamePane('A', 'a', ' ')
    expect(get().autoTitlePane('A', 'a', 'Другое')).toEqual({ applied: false, locked: true })
    expect(paneOf('a')?.title).toBe('Сборка сайта')
  })

  it('saves browser tabs only when they changed', async () => {
    const { get, saves, paneOf } = await openWindow({ workspaces: [workspace('A', [pane('w', { agent: 'browser' })])] })
    const tab = { url: 'https://a.test', title: 'A', agent: { paneId: 'p' } }
    get().setPaneBrowserTabs('A', 'w', [], 0)
    get().setPaneBrowserTabs('A', 'w', [tab], 0)
    get().setPaneBrowserTabs('A', 'w', [{ ...tab, agent: { paneId: 'p', isolated: false } }], 0)
    expect(saves).toHaveLength(2)
    get().setPaneBrowserTabs('A', 'w', [{ ...tab, title: 'B' }], 0)
    expect(saves).toHaveLength(3)
    expect(paneOf('w')?.browser).toMatchObject({ scope: 'workspace', activeIndex: 0 })
  })
})
