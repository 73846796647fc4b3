type Hints = Readonly<Record<string, string>>

const EVERYWHERE: Hints = {
  codex: 'Опционально. Установи Codex CLI: npm i -g @openai/codex',
  gemini: 'Установи Gemini CLI: npm i -g @google/gemini-cli',
  copilot: 'Установи GitHub Copilot CLI: npm i -g @github/copilot',
  grok: 'Установи Grok CLI: см. документацию xAI (https://docs.x.ai)',
  aider: 'Установи Aider: python -m pip install aider-install && aider-install',
  amp: 'Установи Amp: npm i -g @sourcegraph/amp',
  kimi: 'Установи Kimi CLI: uv tool install kimi-cli (https://www.kimi.com/code)',
}

export const POSIX_HINTS: Hints = {
  ...EVERYWHERE,
  claude:
    'Установи Claude Code: curl -fsSL https://claude.ai/install.sh | bash (или npm i -g @anthropic-ai/claude-code)',
  git: 'Установи Git: xcode-select --install (или brew install git)',
  node: 'Установи Node.js LTS: brew install node или https://nodejs.org',
  'cursor-agent': 'Установи Cursor CLI: curl https://cursor.com/install -fsS | bash',
  opencode: 'Установи OpenCode: npm i -g @opencode/cli (или brew install sst/tap/opencode)',
  droid: 'Установи Factory Droid: curl -fsSL https://app.factory.ai/cli | sh',
}

export const WINDOWS_HINTS: Hints = {
  ...EVERYWHERE,
  claude: 'Установи Claude Code: npm i -g @anthropic-ai/claude-code',
  git: 'Установи Git: https://git-scm.com/download/win (или winget install Git.Git)',
  node: 'Установи Node.js LTS: https://nodejs.org (нужен для CLI-агентов)',
  'cursor-agent': 'Установи Cursor CLI: https://cursor.com/cli',
  opencode: 'Установи OpenCode: npm i -g @opencode/cli (https://opencode.ai)',
  droid: 'Установи Factory Droid: irm https://app.factory.ai/cli/windows | iex',
}

/** An own-property test: "constructor" is no program. */
export const hintFor = (hints: Hints, tool: string): string => (Object.hasOwn(hints, tool) ? (hints[tool] ?? '') : '')
