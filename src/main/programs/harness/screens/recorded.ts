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

/** Version 2.1.358. What stands between « and » was dim, or the cursor on a dim text. */
function claudeScreen(above: string, input: string, footer = '', upperRule = RULE) {
  const marked = rows(`${above}\n${upperRule}\n${input}\n${RULE}\n  ⏸ manual mode on${footer && ` · ${footer}`}\n`)
  return {
    rows: marked.map((row) => row.replace(/[«»]/g, '')),
    undimmed: marked.map((row) => row.replace(/«.*»/, '').trimEnd()),
  }
}
const claudeDialog = (screen: string) => ({ rows: rows(screen), undimmed: rows(screen) })

const LOST = `
❯ упади 1

∷ API Error: Connection to the API was lost (ECONNRESET). This is
  usually temporary — try again.
`
const THINKS = `
❯ думай 30

✽ Sprouting…
  ⎿  Tip: Use plan mode to prepare for a complex request before making changes ·
     shift+tab to cycle to plan mode`
const REFUSED = `
❯ спроси touch x

  Did not run 1 call
  ⎿  $ touch x
  ⎿  Interrupted · What should Claude do instead?
`

export const NEW_CLAUDE = {
  suggestion: claudeScreen('\n', '❯ «Try "edit <filepath> to…"»', '? for shortcuts'),
  nextStep: claudeScreen('\n● Готово\n\n✻ Worked for 0s · done 4:20 PM\n', '❯ «run the tests»', '? for shortcuts'),
  failed: claudeScreen(LOST, '❯ «Send a message to try again»', '? for shortcuts'),
  failedWithoutColours: claudeScreen(LOST, '❯ Send a message to try again', '? for shortcuts'),
  named: claudeScreen(THINKS, '❯', 'esc to interrupt', `${RULE.slice(10)} my-task ─`),
  longName: claudeScreen('\n', '❯', '? for shortcuts …', ' очень-длинное-имя-сессии-которое-не-… ─'),
  workingWithDraft: claudeScreen(THINKS, '❯ abc'),
  secondLine: claudeScreen('\n', '❯ a\n'),
  shellMode: claudeScreen('\n', '!'),
  besideQuestion: claudeScreen(
    '\n Do you want to proceed?\n   1. Yes\n   2. No\n\n  Send or clear your message to answer · ctrl+s to stash',
    '❯ ответь 42',
  ),
  clearedBesideQuestion: claudeScreen(
    '\n Do you want to proceed?\n   1. Yes\n   2. No\n ↑ 1 more line\n  You can answer in a moment',
    '❯',
    'esc to interrupt',
  ),
  takenBack: claudeScreen('\n', '❯ думай 30'),
  refused: claudeScreen(REFUSED, '❯', '? for shortcuts'),
  afterRefusal: claudeScreen(`${REFUSED}\n❯ ещё\n\n● Готово`, '❯', '? for shortcuts'),
  stoppedAnswer: claudeScreen('\n❯ hi\n\n● line 0\n\n∷ Interrupted · What should Claude do instead?', '❯ abc'),
  declined: claudeScreen(
    "\n❯ уточни Удалить базу?\n\n● Declined to answer Claude's questions:\n  ⎿  · Удалить базу? (Да / Нет)",
    '❯',
    '? for shortcuts',
  ),
  trust: claudeDialog(`
${RULE}
 Trust this folder?

 /home/u/project

 Files here can run code without asking.

 ❯ No, exit
   Yes, I trust this folder

 enter to confirm · esc to cancel
`),
  key: claudeDialog(`
${RULE}
  Detected a custom API key in your environment

  Do you want to use this API key?

    Yes
  ❯ No (recommended)

  enter to confirm · esc to cancel
`),
  /** Of the very first start, below a large picture. */
  style: claudeDialog(`
 Let's get started.

 Choose the text style that looks best with your terminal
 To change this later, run /theme

 ❯ ✔ Auto (match terminal)
     Dark mode
     Light mode

 ${'╌'.repeat(79)}
  1  function greet() {
  2 -  console.log("Hello, World!");
  2 +  console.log("Hello, Claude!");
  3  }
 ${'╌'.repeat(79)}

 ↑/↓ to navigate · enter to continue · ctrl+t to disable highlighting
`),
  /** This dialog takes the place of the input box a moment after that was drawn. */
  autoMode: claudeDialog(`
${RULE}
  Make auto mode your default permission mode?

  Auto mode lets Claude handle permission prompts automatically. Claude checks
  each tool call for risky actions and prompt injection before executing.

  ❯ Yes, set auto mode as my default permission mode
    No, keep accept edits

  enter to confirm · esc to decline
`),
  userQuestion: claudeDialog(`
❯ уточни Удалить базу?

${RULE}
  Ask · Выбор

  Удалить базу?
  ❯ 1. Да
    2. Нет
    3. Type something else

  ↑/↓ to navigate · enter to select · esc to cancel
`),
  overwrite: claudeDialog(`
${RULE}
 Overwrite file
 x

 Do you want to overwrite x?
 ❯ 1. Yes
   3. No

 tab to amend · esc to cancel
`),
  models: claudeDialog(`
  Select model
  Your pick is the default for new sessions. For other models, use --model.

  ❯ 1. Default (recommended) ✔  Use the default model (currently Opus 5.6) ·

  ↑/↓ to navigate · s to use this session only · enter to save · esc to cancel
`),
  root: claudeDialog(`
--dangerously-skip-permissions cannot be used with root/sudo privileges for secu
rity reasons
`),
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

const codexStart = (input: string, ...below: string[]): string[] => [
  '  >_ OpenAI Codex (v0.177.3)',
  '     ~/project',
  RULE,
  input,
  RULE,
  ...below,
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
  askingForTool: rows(`
    ▸ Calling yelto-browser.browser_navigate

  Field 1/1
  Allow the yelto-browser MCP server to run tool "browser_navigate"?

  url: http://localhost:3000
  › 1. Allow                   Run the tool and continue
    2. Allow for this session  Run the tool and remember this choice for this session
    3. Always allow            Run the tool and remember this choice for future tool calls
    4. Cancel                  Cancel this tool call
  enter to submit | esc to cancel
`),
  serverAsks: rows(`
    ▸ Calling notes.add
  Field 1/2 (1 require
  Server: notes

  В какой календарь
  записать?

  Календарь
  ────────────────────
  › Type your answer
  ────────────────────
  enter to submit answ
  ^p / ^n change field
  f6 to decline
  esc to cancel
`),
  serverSendsToPage: rows(`
  Action required
  Server: notes

  Войдите в сервис

  URL
  https://example.org/login

› 1. Open link
  2. Back
  tab / ↑ ↓ move · enter select · esc
  close
`),
  trust: rows(`
  Trust this folder? Codex can read, edit, and run files here, subject to your
  permission settings.

› 1. Trust and continue
  2. Back to Agent Command Center

  enter continue · esc back · ^c quit
`),
  update: rows(`
  Update available · 0.177.3 → 0.178.0
  Release notes: https://github.com/openai/codex/releases/latest

› 1. Update now (runs \`npm install -g @openai/codex\`)
  2. Skip
  3. Skip until next version

  enter continue · esc skip
`),
  login: rows(`
  Choose how you want to use Codex.

> 1. Sign in with ChatGPT
     Usage included with Plus, Pro, Business, and Enterprise plans

  3. Sign in another way
     Use an API key or another provider

  Press enter to continue
`),
  openElsewhere: rows(`
  🔒  This conversation is
  open in another app
  r to retry
      Close it there and
      press R to
      continue here.

   r retry   f fork   ←/
  esc command center   ^c/
  q exit   ^t transcript
`),
  newModel: rows(`
  Meet GPT-6 Sol

  Our latest Sol is more intelligent and more efficient so your usage limits go
  further. This model is a great daily driver for complex tasks, especially coding.

› 1. Try new model
  2. Use existing model

  enter/esc confirm · ^c quit
`),
  hooks: ['  Hooks need review', '', '› 1. Review hooks', '  2. Trust all and continue'],
  failed: ['› упади', '', '■ stream disconnected before completion: error sending request for url', '', ...codexBox()],
  limit: ['› ещё раз', '', "■ You've hit your usage limit. Upgrade to Pro or try again at 5:00 PM.", '', ...codexBox()],
  starting: ['>_ OpenAI Codex (v0.162.1)', '   model: gpt-5.5 medium'],
  withoutSession: codexStart('› Ask Codex to do anything', '  ? for shortcuts'),
  heldBack: codexStart('› думай 1', '  gpt-6-sol default · ~/project', '  Waiting for startup  · esc cancel'),
  framed: codexFrame('← for agents · ? for shortcuts', '• Готово: думай 1', '', '  Worked for 3s • 6:55 AM'),
  searching: [
    ...codexFrame('Find: вход', '• Готово: думай 1'),
    '  enter accept · ^p older · ^n newer · full transcript · esc cancel',
  ],
  choosing: rows(`
› думай 1

  Select Model and Effort

  1. GPT-6.2-Sol          Fast, go-to model for coding and everyday work.
› 2. GPT-6-Sol (current)  Legacy model for coding and everyday work.
  3. GPT-6-Luna           Fast and affordable model for easier tasks.

  enter select · esc back
`),
  marking: rows(`
  Configure Status Line
  Select which items to display in the status line.

  Type to search

› [x] Use theme colors      Apply colors from the active /theme
  ───────────────────────
  [x] model-with-reasoning  Current model name with reasoning level
  [ ] model                 Current model name

  GPT-6-Sol default fast · ~/project · Починить вход
  space toggle · ←/→ reorder · enter save · esc cancel
`),
  planned: rows(`
• Proposed Plan

  # Починить вход

  Worked for 12s • 02:14

  Implement this plan?

› 1. Yes, implement this plan          Switch to Default and start coding
  2. Yes, clear context and implement  Fresh thread with this plan
  3. No, stay in Plan mode             Continue planning with the model

  enter select · esc back
`),
  plannedNarrow: rows(`
  Worked for 12s • 02:14

  Implement this plan?

› 1. Yes, implement this
     plan
  2. Yes, clear context
     and implement
  3. No, stay in Plan
     mode

  enter select · esc
  back
`),
  goalAtLimit: codexFrame(
    '← for agents · ? for shortcuts              Goal hit usage limits (/goal resume) · ⚠ 1 warning · f2 to view',
    '■ You’ve hit your usage limit. Try again at 3:03 PM.',
  ),
  goalRests: rows(`
• Готово             Resume paused goal?
                     Goal: покрой orders тестами
  Worked for 1s • 1
• Готово           › 1. Resume goal   Mark it active and continue when idle
                     2. Leave paused  Keep it paused; use /goal resume later
  Worked for 1s • 1
                     enter select · esc back
• Готово

${RULE}
› Ask Codex to do anything
${RULE}
  GPT-6-Sol default · ~/project
`),
  outOfCredits: rows(`
› думай 1

■ Your workspace is out of credits. Ask your workspace owner to refill in order to continue.

  Usage limit reached
  Request a limit increase from your owner to continue using codex. Request increase?

  1. Yes (y)
› 2. No (default) (n)

  enter select · esc back
`),
  hooksRun: codexFrame('← for agents · ? for shortcuts', '◦ Working (7s • esc to interrupt) · Running hook'),
  queued: codexFrame(
    '← for agents · ? for shortcuts',
    '◦ Working (3s • esc to interrupt)',
    '• Messages to be submitted after next tool call (press esc to interrupt and send immediately)',
    '  ↳ думай 2',
    '  ↳ а потом 3',
  ),
  answering: codexFrame('← for agents · esc to interrupt          ⚠ 2 warnings · f2 to view', '• Готово: думай'),
  answeringVim: codexFrame('← for agents · esc twice to interrupt        INSERT · ⚠ 1 warning', '• Готово: думай'),
  queueing: codexFrame('tab to queue message · esc to interrupt', '• Готово: думай'),
}

const opencodeBox = (text: string, mode: string, footer: string, ...above: string[]): string[] =>
  rows(`
${above.join('\n')}

  ┃
  ┃${text}
  ┃
  ┃  ${mode}
  ╹▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀
   ${footer}
`)
const opencode = (footer: string, ...above: string[]) => opencodeBox('', 'Build  big-pickle', footer, ...above)
const opencodeHolding = (text: string, mode = 'Build  big-pickle') => opencodeBox(`  ${text}`, mode, 'ctrl+p commands')

export const OPENCODE = {
  starting: opencodeHolding('', ''),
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
  placeholder: opencodeHolding('Ask anything… "Fix a\n  ┃  TODO"'),
  sidePanel: opencodeHolding(`${' '.repeat(22)}0% used`),
  draft: opencodeHolding('ответь 1'),
  allowingAll: opencodeHolding('', 'Build auto · first'),
  secondLine: opencodeHolding('раз\n  ┃'),
  shellMode: opencodeHolding('', 'Shell'),
  list: opencode('ctrl+p commands', '  ┃     Select model          esc', '', '  ┃     Search', '        first'),
  help: opencode(
    'ctrl+p commands',
    '  ┃     Help              esc/enter',
    '',
    '  ┃     Press ctrl+p to see all',
    '           ok',
  ),
  searchedList: opencode(
    'ctrl+p commands',
    '  ┃     Select model          esc',
    '',
    '  ┃     second',
    '',
    '        second',
  ),
  low: rows(`
 ▀▀▀▀ █▀▀▀ ▀▀▀▀ ▀▀▀▀ ▀▀▀▀ ▀▀▀▀ ▀▀▀▀ ▀▀▀▀

  ┃
  ┃  Ask anything… "Fix a TODO in
  ┃  the codebase"
  ┃
  ┃  Build · first local
  ~/project:main▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀1.19.5
            tab agents  ctrl+p commands
`),
  narrow: opencode('~/my-   tab    ctrl+p\n   project agents commands'),
  narrowWorking: opencode('⬝⬝■■■■⬝⬝ esc       tab\n            interrupt agents'),
  menu: ['  Commands', '  New session', '   ctrl+p commands'],
}

/** Version 0.72.0. */
export const GEMINI = {
  ready: rows(`
 > сделай файл
✦ Готово.
                                              ? for shortcuts
${RULE}
 Shift+Tab to accept edits
 >   Type your message or @path/to/file
 workspace (/directory)       sandbox                  /model
 ~/project                    no sandbox     gemini-2.5-flash
`),
  draft: rows(`
 > сделай файл
${RULE}
 Shift+Tab to accept edits
 > 1. почини вход
 workspace (/directory)       sandbox                  /model
 ~/project                    no sandbox     gemini-2.5-flash
`),
  asking: rows(`
 > сделай файл
╭──────────────────────────────────────────────────────────╮
│ ? Shell  touch made.txt                                  │
│ ╭──────────────────────────────────────────────────────╮ │
│ │ touch made.txt                                       │ │
│ ╰──────────────────────────────────────────────────────╯ │
│ Allow execution of [Shell]?                              │
│                                                          │
│ ● 1. Allow once                                          │
│   2. Allow for this session                              │
│   3. No, suggest changes (esc)                           │
╰──────────────────────────────────────────────────────────╯
`),
  signIn: rows(`
╭──────────────────────────────────────────────────────────╮
│ ? Get started                                            │
│                                                          │
│   How would you like to authenticate for this project?   │
│                                                          │
│   ● 1. Sign in with Google                               │
│     2. Use Gemini API Key                                │
│     3. Vertex AI                                         │
│                                                          │
│   (Use Enter to select)                                  │
│                                                          │
│   https://geminicli.com/docs/resources/tos-privacy/      │
│                                                          │
╰──────────────────────────────────────────────────────────╯
`),
}
