import { homedir } from 'node:os'
import { expect, onTestFinished, test, vi } from 'vitest'
import { configuration } from '#main/base/platform'
import type { ImportCandidate } from '#shared/library/items'
import { parseImport } from './paste.ts'
import { shellSplit } from './shell-words.ts'

/** One candidate in a line: where it is from, its name, and what it says of itself. */
function brief(candidate: ImportCandidate): string {
  const { kind, from } = candidate
  if (kind === 'catalog') return `${from}: ${candidate.slug}`
  if (kind === 'skill') {
    const { repo, ref, path, skill } = candidate
    return [`${from}: ${repo}`, ref, path, skill].map((part) => part ?? '-').join(' ')
  }
  const { server, name } = candidate
  const fields =
    'url' in server
      ? [server.type, server.url, server.headers, server.oauth]
      : [server.command, ...server.args, server.env]
  return `${from}: ${name} = ${fields.flatMap((field) => (typeof field === 'object' ? JSON.stringify(field) : (field ?? []))).join(' ')}`
}

test.each<[string, string[]]>([
  [
    '{"mcpServers":{"a b":{"command":" npx ","args":["-y",1],"env":{"N":1,"bad name":"x"}},"off":{"command":"x","disabled":true}}}',
    ['JSON: a-b = npx -y {"N":"1"}'],
  ],
  ['"docs": { "url": "https://x.test/mcp", "type": "SSE" },', ['JSON: docs = sse https://x.test/mcp']],
  ['{\n// мой\n"servers":{"a":{"command":"x","args":["[1,]","//no"],},},}', ['JSON: a = x [1,] //no']],
  ['{"url":"https://api.acme.test/v1"}', ['JSON: acme = http https://api.acme.test/v1']],
  ['Добавьте:\n\n```json\n// .mcp.json\n{"mcpServers":{"a":{"command":"x"}}}\n```\nи перезапустите.', ['JSON: a = x']],
  ['```sh\nnpx -y pkg\n```\nОтвет:\n```json\n{"ok":true}\n```', ['команда запуска: pkg = npx -y pkg']],
  [
    'claude mcp add --transport http docs https://x.test/mcp -H "X-Key: a:b" "B: c"',
    ['claude mcp add: docs = http https://x.test/mcp {"X-Key":"a:b","B":"c"}'],
  ],
  [
    'claude mcp add --transport http --client-id me --callback-port 8080 docs https://x.test/mcp',
    ['claude mcp add: docs = http https://x.test/mcp {"clientId":"me","callbackPort":8080}'],
  ],
  [
    '{"docs":{"url":"https://x.test","oauth":{"clientId":"me","clientSecret":"no"}}}',
    ['JSON: docs = http https://x.test {"clientId":"me"}'],
  ],
  ['claude mcp add fs -e A=b C=d -- npx pkg', ['claude mcp add: fs = npx pkg {"A":"b","C":"d"}']],
  ['codex mcp add fs --env A=b=c -- npx -y pkg', ['codex mcp add: fs = npx -y pkg {"A":"b=c"}']],
  [
    'claude mcp add memory -e FILE=~/memory.json -- npx pkg --dir=~/a',
    [`claude mcp add: memory = npx pkg --dir=~/a {"FILE":"${homedir()}/memory.json"}`],
  ],
  ['claude mcp add fs -- npx pkg a#b "#c" # для файлов', ['claude mcp add: fs = npx pkg a#b #c']],
  ['claude mcp add fs -- npx pkg "&&" && claude mcp list', ['claude mcp add: fs = npx pkg &&']],
  ['claude mcp add fs npx -y pkg', ['claude mcp add: fs = npx pkg']],
  ['$ claude mcp add fs \\\n  -e A=b \\\n  -- npx -y pkg', ['claude mcp add: fs = npx -y pkg {"A":"b"}']],
  [
    `claude mcp add fs -e "T=$GH_PAT" -- npx pkg ~/a "$HOME/b" '$HOME' a~/c \\$HOME "\\$T0 pa$word"`,
    [`claude mcp add: fs = npx pkg ${homedir()}/a ${homedir()}/b $HOME a~/c $HOME $T0 pa$word {"T":"\${GH_PAT}"}`],
  ],
  [
    'claude mcp add db -e "PASS=Qw$ABC12" -- x "db://$USER:p$$WORD@$HOST.$ZONE"',
    [`claude mcp add: db = x db://\${USER}:p$$WORD@\${HOST}.\${ZONE} {"PASS":"Qw$ABC12"}`],
  ],
  [
    `claude mcp add fs -e A=D:\\a -- C:\\x\\npx.cmd pkg ~\\b $HOME\\c "C:\\d e" C:\\f\\ g\\ h`,
    [`claude mcp add: fs = C:\\x\\npx.cmd pkg ${homedir()}\\b ${homedir()}\\c C:\\d e C:\\f g h {"A":"D:\\\\a"}`],
  ],
  [
    `claude mcp add gh -e T=$(grep PAT .env | cut -d '=' -f2) -- x --project "$(pwd)"`,
    [`claude mcp add: gh = x --project $(pwd) {"T":"$(grep PAT .env | cut -d '=' -f2)"}`],
  ],
  ['claude mcp add-json x \'{"command":"y"}\'', ['claude mcp add-json: x = y']],
  ['$ npx -y @scope/server-files /tmp', ['команда запуска: files = npx -y @scope/server-files /tmp']],
  [
    'uvx mcp-server-fetch\ndocker run -i --rm acme/github',
    ['команда запуска: fetch = uvx mcp-server-fetch', 'команда запуска: github = docker run -i --rm acme/github'],
  ],
  [
    'npx @scope/context7-mcp@latest\nnpx context7-mcp-latest',
    ['команда запуска: context7-mcp-latest = npx @scope/context7-mcp@latest'],
  ],
  ['npx skills add owner/repo --skill review', ['npx skills add: owner/repo - - review']],
  ['См. (https://github.com/o/r.git/tree/main/skills/pdf/SKILL.md).', ['GitHub: o/r main skills/pdf -']],
  ['github.com/o/r/tree/main/../x', ['GitHub: o/r main - -']],
  ['Адрес: https://x.test/sse/, и всё', ['адрес сервера: x = sse https://x.test/sse/']],
  ['https://yelto.test/skills/PDF-tools/ и maker.test/yelto/skills/ab', ['yelto.test: pdf-tools', 'yelto.test: ab']],
  [
    '[mcp_servers.docs]\nurl = "https://x.test"\nbearer_token_env_var = "T"\n[mcp_servers.off]\ncommand = "x"\nenabled = false\n[mcp_servers.fs]\ncommand = "x"\nargs = [\n  "a # b", # мой\n]\n[mcp_servers.fs.env]\nK = 1',
    [`Codex: docs = http https://x.test {"Authorization":"Bearer \${T}"}`, 'Codex: fs = x a # b {"K":"1"}'],
  ],
  [
    'Добавьте в config.toml:\n[mcp_servers.a]\ncommand = "x"\n[mcp_servers.broken]\ncommand = \n[mcp_servers.b]\ncommand = "y"',
    ['Codex: a = x', 'Codex: b = y'],
  ],
  ['Добавьте:\n```toml\n[mcp_servers.a]\ncommand = "x"\n```\nи перезапустите.', ['Codex: a = x']],
  ['[mcp_servers.a]\nurl = "ws://x"', []],
])('%s', (text, found) => {
  vi.spyOn(configuration, 'site', 'get').mockReturnValue('https://yelto.test')
  vi.spyOn(configuration, 'skillPages', 'get').mockReturnValue('https://maker.test/yelto')
  onTestFinished(() => void vi.restoreAllMocks())
  const { candidates, notes } = parseImport(text)
  expect([candidates.map(brief), notes]).toEqual([found, []])
})

test.each([
  ['{"a":1}', 'В JSON не нашлось MCP-серверов (ожидаются mcpServers, servers или command/url)'],
  [
    '{"a":{"url":"ws://x","command":"y"}}',
    'В JSON не нашлось MCP-серверов (ожидаются mcpServers, servers или command/url)',
  ],
  ['claude mcp add-json x {', 'Не разобрал JSON в claude mcp add-json'],
  ['claude mcp list', 'Не разобрал команду: claude mcp list'],
  ['npx skills add @scope/x', 'Не разобрал источник в npx skills add'],
  [
    'привет',
    'Не узнал формат. Подходят: ссылка GitHub, npx skills add, claude/codex mcp add, JSON с mcpServers, блок [mcp_servers.…]',
  ],
])('of %s it says: %s', (text, note) => expect(parseImport(text)).toEqual({ candidates: [], notes: [note] }))

test('a row of dots and a configuration that was cut off hold nothing up', () => {
  for (const text of ['.'.repeat(200_000), `{"a":"${'\\"'.repeat(90_000)}`]) {
    expect(parseImport(text).candidates).toEqual([]) // takes half a minute when each sign is tried
  }
})

test.each([
  [`a  b\\ c 'd "e' "f \\"g\\" \\n" ''`, ['a', 'b c', 'd "e', 'f "g" \\n', '']],
  [`x'y'"z" 'open it`, ['xyz', 'open it']],
  ['end\\', ['end\\']],
  ['', []],
])('the words of %j', (line, words) => expect(shellSplit(line)).toEqual(words))
