// Screens of the agent programs, as their panes showed them.

const rows = (screen: string): string[] => screen.slice(1, -1).split('\n')

const RULE = '─'.repeat(80)

const claude = (...body: string[]): string[] => ['Claude Code v2.1.302', '', ...body]
const claudeBox = (draft = '', footer = '? for shortcuts'): string[] => [
  '',
  RULE,
  `❯${draft && ` ${draft}`}`,
  RULE,
  `  ${footer}`,
]

export const CLAUDE = {
  ready: claude('❯ думай 1', '', '● Готово: думай 1', ...claudeBox()),
  draft: claude(...claudeBox('черновик')),
  longDraft: claude('', RULE, '❯', '  вторая строка', RULE),
  working: claude('❯ думай 1', '', '✻ Working… (0s)', ...claudeBox('', 'esc to interrupt')),
  asking: claude(
    ...rows(`
❯ спроси ls

${RULE}
 Bash command

   ls

 Do you want to proceed?
 ❯ 1. Yes
   2. Yes, and don't ask again for: ls
   3. No, and tell Claude what to do differently (esc)

 Esc to cancel
`),
  ),
  interrupted: claude('❯ думай 5', '', '  ⎿  Interrupted · What should Claude do instead?', ...claudeBox()),
  trust: rows(`
 Accessing workspace:

 /home/u/project

 Quick safety check: Is this a project you created or one you trust?

 ❯ 1. Yes, I trust this folder
   2. No, exit
`),
  limit: claude('❯ ещё раз', '', "  ⎿  You've hit your session limit · resets 5:00pm (Europe/Moscow)", ...claudeBox()),
}

const codexBox = (draft = ''): string[] =>
  rows(`
›${draft && ` ${draft}`}

  gpt-5.5 medium · 100% context left · ? for shortcuts
`)

/** Since version 0.177. */
const codexFrame = (hints: string, ...above: string[]): string[] => [
  '› думай 1',
  ...above,
  '',
  RULE,
  '› Ask Codex to do anything',
  RULE,
  '  GPT-6-Sol default · ~/project · Починить вход',
  `  ${hints}`,
]

export const CODEX = {
  ready: ['› думай 1', '', '• Готово: думай 1', '', ...codexBox()],
  draft: codexBox('черновик'),
  working: ['› думай 1', '', '• Working (0s • esc to interrupt)', '', ...codexBox()],
  asking: rows(`
› спроси ls

  Would you like to run the following command?

  $ ls

› 1. Yes, proceed (y)
  2. Yes, and don't ask again for this command (a)
  3. No, and tell Codex what to do differently (esc)

  Press enter to confirm or esc to cancel
`),
  hooks: ['  Hooks need review', '', '› 1. Review hooks', '  2. Trust all and continue'],
  failed: ['› упади', '', '■ stream disconnected before completion: error sending request for url', '', ...codexBox()],
  limit: ['› ещё раз', '', "■ You've hit your usage limit. Upgrade to Pro or try again at 5:00 PM.", '', ...codexBox()],
  starting: ['>_ OpenAI Codex (v0.162.1)', '   model: gpt-5.5 medium'],
  framed: codexFrame('← for agents · ? for shortcuts', '• Готово: думай 1', '', '  Worked for 3s • 6:55 AM'),
  hooksRun: codexFrame('← for agents · ? for shortcuts', '◦ Working (7s • esc to interrupt) · Running hook'),
  queued: codexFrame(
    '← for agents · ? for shortcuts',
    '◦ Working (3s • esc to interrupt)',
    '• Messages to be submitted after next tool call (press esc to interrupt and send immediately)',
    '  ↳ думай 2',
    '  ↳ а потом 3',
  ),
  answering: codexFrame('← for agents · esc to interrupt          ⚠ 2 warnings · f2 to view', '• Готово: думай'),
  queueing: codexFrame('tab to queue message · esc to interrupt', '• Готово: думай'),
}

const opencode = (footer: string, ...above: string[]): string[] =>
  rows(`
${above.join('\n')}

  ┃
  ┃
  ┃
  ┃  Build  big-pickle
  ╹▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀
   ${footer}
`)

export const OPENCODE = {
  ready: opencode(' ctrl+p commands', '  ┃ думай 1', '', '     Готово: думай 1'),
  working: opencode('⬝⬝■■■■  esc interrupt    ctrl+p commands', '  ┃ думай 1'),
  asking: rows(`
  ┃ спроси ls

  ┃  △ Permission required
  ┃    $ ls
  ┃
  ┃  Allow once   Allow always   Reject
   ⇆ select  enter confirm    ctrl+p commands
`),
  stopping: opencode('⬝⬝■■■■  esc again to interrupt    tab agents  ctrl+p commands', '  ┃ думай 1'),
  retrying: opencode('⬝⬝⬝⬝ Connection reset by server [retrying in 4s attempt #2]   esc interrupt', '  ┃ упади'),
  menu: ['  Commands', '  New session', '   ctrl+p commands'],
}
