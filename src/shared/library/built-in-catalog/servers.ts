import type { CatalogInput, CatalogItem, McpServerRecord } from '#shared/library/items'
import { type Glyph, iconOf } from './icons.ts'

/** Where to find the server, and at which version. */
type Recipe =
  | { runtime: 'remote'; url: string; version: string }
  | { runtime: 'npx' | 'uvx'; package: string; version: string; args?: string[] }
  | { runtime: 'docker'; image: string; sha256: string; version: string; args?: string[] }
  /** No image of the server has been checked yet. */
  | { runtime: 'docker'; image?: undefined }

interface Server {
  /** Without "mcp:". */
  id: string
  /** In the configuration of the agent programs. */
  name: string
  title: string
  /** The title in Russian, when that is shorter. */
  ru?: string
  summary: string
  category: string
  glyph: Glyph
  vendor: string
  homepage?: string
  repo: string
  license: string | null
  recipe: Recipe
  inputs?: CatalogInput[]
  /** Why the server can't be installed from here. */
  refused?: string
  /** Published by one person, not by a company for its own product. */
  personal?: true
}

const input = (env: string, type: string, labelRu: string, required = true, key = env.toLowerCase()): CatalogInput => ({
  key,
  env,
  type,
  required,
  labelRu,
})
const secret = (env: string, labelRu: string) => input(env, 'secret', labelRu)
const optional = (env: string, labelRu: string, type = 'secret') => input(env, type, labelRu, false)

const SERVERS: readonly Server[] = [
  {
    id: 'io.github.PostHog/mcp',
    name: 'posthog',
    title: 'PostHog MCP Server',
    ru: 'PostHog',
    summary: 'Аналитика продукта: события, отчёты, эксперименты и ошибки',
    category: 'monitoring',
    glyph: 'chart',
    vendor: 'PostHog',
    homepage: 'https://posthog.com/docs/model-context-protocol',
    repo: 'https://github.com/PostHog/mcp',
    license: 'MIT',
    recipe: { runtime: 'remote', url: 'https://mcp.posthog.com/mcp', version: '1.0.1' },
    inputs: [secret('Authorization', 'Ключ доступа PostHog')],
  },
  {
    id: 'io.github.microsoft/playwright-mcp',
    name: 'playwright',
    title: 'Playwright MCP',
    ru: 'Playwright',
    summary: 'Агент сам открывает страницы, нажимает кнопки и заполняет формы',
    category: 'development',
    glyph: 'browser',
    vendor: 'Microsoft',
    repo: 'https://github.com/microsoft/playwright-mcp',
    license: 'Apache-2.0',
    recipe: { runtime: 'npx', package: '@playwright/mcp', version: '0.0.83' },
  },
  {
    id: 'github-official',
    name: 'github',
    title: 'GitHub Official',
    ru: 'GitHub',
    summary: 'Репозитории, задачи, pull request и запуски проверок на GitHub',
    category: 'development',
    glyph: 'branch',
    vendor: 'GitHub',
    repo: 'https://github.com/github/github-mcp-server',
    license: 'MIT',
    recipe: {
      runtime: 'docker',
      image: 'ghcr.io/github/github-mcp-server',
      sha256: '7aaeeec9ae4fe9a736d100c1ff0798f3c219b5009e05f5d3945fcacb13cc196b',
      version: 'v1.14.0',
    },
    inputs: [
      input('GITHUB_PERSONAL_ACCESS_TOKEN', 'secret', 'Личный токен GitHub', true, 'github.personal_access_token'),
    ],
  },
  {
    id: 'io.github.googleapis/genai-toolbox',
    name: 'toolbox',
    title: 'MCP Toolbox for Databases',
    ru: 'Toolbox для баз данных',
    summary: 'Запросы к PostgreSQL, MySQL, BigQuery и другим базам',
    category: 'databases',
    glyph: 'database',
    vendor: 'Google',
    repo: 'https://github.com/googleapis/mcp-toolbox',
    license: null,
    recipe: {
      runtime: 'docker',
      image: 'us-central1-docker.pkg.dev/database-toolbox/toolbox/toolbox',
      sha256: '7e4f7bfd93ccec33c066563a4ca700572e4ce95a8d45ba18577df8ee50b9481a',
      version: '1.15.0',
      args: ['--stdio'],
    },
    refused: 'Серверу нужны настройки вашей базы, поэтому из встроенного каталога он не устанавливается.',
  },
  {
    id: 'io.github.firecrawl/firecrawl-mcp-server',
    name: 'firecrawl',
    title: 'Firecrawl MCP Server',
    ru: 'Firecrawl',
    summary: 'Поиск в сети и тексты страниц в виде, удобном для агента',
    category: 'ai',
    glyph: 'search',
    vendor: 'Firecrawl',
    repo: 'https://github.com/firecrawl/firecrawl-mcp-server',
    license: 'MIT',
    recipe: { runtime: 'npx', package: 'firecrawl-mcp', version: '3.26.0' },
    inputs: [optional('FIRECRAWL_API_KEY', 'Ключ Firecrawl')],
  },
  {
    id: 'ai.exa/exa',
    name: 'exa',
    title: 'Exa',
    summary: 'Поиск в сети, сделанный для агентов',
    category: 'ai',
    glyph: 'search',
    vendor: 'Exa Labs',
    repo: 'https://github.com/exa-labs/exa-mcp-server',
    license: 'MIT',
    recipe: { runtime: 'remote', url: 'https://mcp.exa.ai/mcp', version: '3.4.1' },
  },
  {
    id: 'azure',
    name: 'azure',
    title: 'Azure',
    summary: 'Облако Azure: хранилища, базы, журналы и развёртывание',
    category: 'development',
    glyph: 'cloud',
    vendor: 'Microsoft',
    repo: 'https://github.com/microsoft/mcp',
    license: 'MIT',
    recipe: {
      runtime: 'docker',
      image: 'mcr.microsoft.com/azure-sdk/azure-mcp',
      sha256: '2285f62dc1720ebf5da90498828b27e73d8fae6fd6fb89cab8cf67e3646fce3a',
      version: '2.0.5',
    },
  },
  {
    id: 'io.github.browserbase/mcp-server-browserbase',
    name: 'browserbase',
    title: 'Browserbase',
    summary: 'Браузеры в облаке, которыми управляет агент',
    category: 'development',
    glyph: 'browser',
    vendor: 'Browserbase',
    repo: 'https://github.com/browserbase/mcp-server-browserbase',
    license: 'Apache-2.0',
    recipe: { runtime: 'npx', package: '@browserbasehq/mcp-server-browserbase', version: '2.4.3' },
    inputs: [
      secret('BROWSERBASE_API_KEY', 'Ключ Browserbase'),
      input('BROWSERBASE_PROJECT_ID', 'string', 'ID проекта Browserbase'),
      secret('GEMINI_API_KEY', 'Ключ Gemini'),
    ],
  },
  {
    id: 'io.github.grafana/mcp-grafana',
    name: 'grafana',
    title: 'Grafana',
    summary: 'Графики, журналы и оповещения Grafana',
    category: 'monitoring',
    glyph: 'chart',
    vendor: 'Grafana',
    repo: 'https://github.com/grafana/mcp-grafana',
    license: 'Apache-2.0',
    recipe: { runtime: 'remote', url: 'https://mcp.grafana.com/mcp', version: '1.1.0' },
    inputs: [optional('X-Grafana-URL', 'Адрес вашей Grafana', 'string')],
  },
  {
    id: 'com.supabase/mcp',
    name: 'supabase',
    title: 'Supabase',
    summary: 'Проекты Supabase: таблицы, запросы, функции и журналы',
    category: 'databases',
    glyph: 'database',
    vendor: 'Supabase',
    homepage: 'https://supabase.com/mcp',
    repo: 'https://github.com/supabase-community/supabase-mcp',
    license: 'Apache-2.0',
    recipe: { runtime: 'remote', url: 'https://mcp.supabase.com/mcp', version: '0.7.0' },
  },
  {
    id: 'com.figma.mcp/mcp',
    name: 'figma',
    title: 'Figma MCP Server',
    ru: 'Figma',
    summary: 'Макеты, компоненты и переменные Figma для вёрстки',
    category: 'design',
    glyph: 'pen',
    vendor: 'Figma',
    repo: 'https://github.com/figma/mcp-server-guide',
    license: null,
    recipe: { runtime: 'remote', url: 'https://mcp.figma.com/mcp', version: '2.2.96' },
  },
  {
    id: 'io.github.timescale/pg-aiguide',
    name: 'pg-aiguide',
    title: 'pg-aiguide',
    summary: 'Документация PostgreSQL и советы по устройству таблиц',
    category: 'docs',
    glyph: 'book',
    vendor: 'Tiger Data',
    homepage: 'https://tigerdata.com',
    repo: 'https://github.com/timescale/pg-aiguide',
    license: 'Apache-2.0',
    recipe: { runtime: 'remote', url: 'https://mcp.tigerdata.com/docs', version: '0.5.1' },
  },
  {
    id: 'terraform',
    name: 'terraform',
    title: 'Hashicorp Terraform',
    ru: 'Terraform',
    summary: 'Провайдеры и модули Terraform с их документацией',
    category: 'development',
    glyph: 'blocks',
    vendor: 'HashiCorp',
    repo: 'https://github.com/hashicorp/terraform-mcp-server',
    license: 'MPL-2.0',
    recipe: {
      runtime: 'docker',
      image: 'hashicorp/terraform-mcp-server',
      sha256: '423a6b8e2ee06affcf090892f40c86469caba45fd2448ffa8ca5d717a174f7d5',
      version: '1.3.0',
    },
  },
  {
    id: 'io.github.mongodb-js/mongodb-mcp-server',
    name: 'mongodb',
    title: 'MongoDB MCP Server',
    ru: 'MongoDB',
    summary: 'Базы MongoDB и кластеры Atlas',
    category: 'databases',
    glyph: 'database',
    vendor: 'MongoDB',
    repo: 'https://github.com/mongodb-js/mongodb-mcp-server',
    license: 'Apache-2.0',
    recipe: { runtime: 'npx', package: 'mongodb-mcp-server', version: '3.0.4' },
    inputs: [
      optional('MDB_MCP_CONNECTION_STRING', 'Строка подключения'),
      optional('MDB_MCP_API_CLIENT_ID', 'ID клиента Atlas'),
      optional('MDB_MCP_API_CLIENT_SECRET', 'Секрет клиента Atlas'),
      optional('MDB_MCP_VOYAGE_API_KEY', 'Ключ Voyage AI'),
    ],
  },
  {
    id: 'io.github.ClickHouse/mcp-clickhouse',
    name: 'clickhouse',
    title: 'ClickHouse',
    summary: 'Запросы к базам ClickHouse',
    category: 'databases',
    glyph: 'database',
    vendor: 'ClickHouse',
    repo: 'https://github.com/ClickHouse/mcp-clickhouse',
    license: 'Apache-2.0',
    recipe: { runtime: 'uvx', package: 'mcp-clickhouse', version: '0.4.1' },
    inputs: [
      input('CLICKHOUSE_HOST', 'string', 'Адрес сервера'),
      input('CLICKHOUSE_USER', 'string', 'Имя пользователя'),
      secret('CLICKHOUSE_PASSWORD', 'Пароль'),
    ],
  },
  {
    id: 'io.github.vercel/next-devtools-mcp',
    name: 'next-devtools',
    title: 'Next.js DevTools MCP',
    ru: 'Next.js DevTools',
    summary: 'Ошибки, маршруты и журнал запущенного приложения на Next.js',
    category: 'development',
    glyph: 'browser',
    vendor: 'Vercel',
    repo: 'https://github.com/vercel/next-devtools-mcp',
    license: 'MIT',
    recipe: { runtime: 'npx', package: 'next-devtools-mcp', version: '0.4.0' },
  },
  {
    id: 'io.github.SonarSource/sonarqube-mcp-server',
    name: 'sonarqube',
    title: 'SonarQube MCP Server',
    ru: 'SonarQube',
    summary: 'Замечания SonarQube к качеству и безопасности кода',
    category: 'security',
    glyph: 'shield',
    vendor: 'SonarSource',
    repo: 'https://github.com/SonarSource/sonarqube-mcp-server',
    license: 'SONAR Source-Available License v1.0',
    recipe: {
      runtime: 'docker',
      image: 'sonarsource/sonarqube-mcp',
      sha256: 'e1a31da56d1006e45bfb2b0f4f4a9ce2de5051d84e07446c5dafabdff13b0415',
      version: '1.29.0.4488',
    },
    inputs: [
      secret('SONARQUBE_TOKEN', 'Токен SonarQube'),
      optional('SONARQUBE_ORG', 'Организация в SonarQube Cloud'),
      optional('SONARQUBE_URL', 'Адрес вашего SonarQube'),
    ],
  },
  {
    id: 'prometheus',
    name: 'prometheus',
    title: 'Prometheus',
    summary: 'Запросы к метрикам Prometheus',
    category: 'monitoring',
    glyph: 'chart',
    vendor: 'Pavel Shklovsky',
    repo: 'https://github.com/pab1it0/prometheus-mcp-server',
    license: 'MIT',
    recipe: { runtime: 'docker' },
    refused: 'Проверенной версии во встроенном каталоге нет, поэтому отсюда сервер не устанавливается.',
    personal: true,
  },
  {
    id: 'com.gitkraken/gk-cli',
    name: 'gitkraken',
    title: 'GitKraken CLI',
    summary: 'Git, задачи и pull request через GitKraken',
    category: 'development',
    glyph: 'branch',
    vendor: 'GitKraken',
    repo: 'https://github.com/gitkraken/gk-cli',
    license: null,
    recipe: { runtime: 'npx', package: '@gitkraken/gk', version: '3.1.77', args: ['mcp'] },
  },
  {
    id: 'com.zapier/mcp',
    name: 'zapier',
    title: 'Zapier MCP',
    ru: 'Zapier',
    summary: 'Действия в тысячах сервисов через Zapier',
    category: 'productivity',
    glyph: 'automation',
    vendor: 'Zapier',
    homepage: 'https://docs.zapier.com/mcp/home',
    repo: 'https://github.com/zapier/zapier-mcp',
    license: null,
    recipe: { runtime: 'remote', url: 'https://mcp.zapier.com/api/v1/connect', version: '1.0.0' },
  },
]

const NEEDS: Record<Recipe['runtime'], string> = {
  remote: 'Удалённый сервер — устанавливать ничего не нужно.',
  npx: 'Запускается через npx — нужен Node.js.',
  uvx: 'Запускается через uvx — нужен Python и uv.',
  docker: 'Запускается в контейнере — нужен Docker.',
}

function noteOf({ recipe, inputs = [], refused }: Server): string {
  const needed = inputs.filter(({ required }) => required).length
  const keys = needed === 1 ? 'Потребуется один ключ доступа.' : needed > 1 && `Потребуется ${needed} значения доступа.`
  return [NEEDS[recipe.runtime], refused ?? keys].filter(Boolean).join(' ')
}

function recordOf({ recipe, inputs = [] }: Server): McpServerRecord {
  if (recipe.runtime === 'remote') return { type: 'http', url: recipe.url }
  // Optional variables are added when the user gives them: an empty reference would stop some servers.
  const names = inputs.filter(({ required }) => required).map(({ env }) => env)
  const env = Object.fromEntries(names.map((name) => [name, `\${${name}}`]))
  if (recipe.runtime === 'docker') {
    if (!recipe.image) return {}
    // Docker hands a named variable on only when it is set.
    const variables = inputs.flatMap(({ env }) => ['-e', env])
    const image = `${recipe.image}@sha256:${recipe.sha256}`
    return { command: 'docker', args: ['run', '-i', '--rm', ...variables, image, ...(recipe.args ?? [])], env }
  }
  const args =
    recipe.runtime === 'npx'
      ? ['-y', `${recipe.package}@${recipe.version}`, ...(recipe.args ?? [])]
      : [`${recipe.package}==${recipe.version}`]
  return { command: recipe.runtime, args, env }
}

function pinsOf(recipe: Recipe): CatalogItem['pins'] {
  if (recipe.runtime === 'remote') return { version: recipe.version }
  if (recipe.runtime !== 'docker') return { version: recipe.version, package: recipe.package }
  return recipe.image ? { version: recipe.version, package: recipe.image, sha256: recipe.sha256 } : {}
}

export const servers: CatalogItem[] = SERVERS.map((server) => {
  const { id, name, title, ru = title, summary, category, glyph, vendor, repo, license, recipe, refused } = server
  return {
    id: `mcp:${id}`,
    kind: 'mcp',
    slug: id.toLowerCase().replace(/[^a-z0-9]+/g, '-'),
    title: { en: title, ru },
    summary: { ru: summary },
    icon: iconOf(glyph, category),
    category,
    tags: [category, recipe.runtime, ...(id.includes('/') ? ['official-registry'] : [])],
    vendor: { name: vendor, verified: true, firstParty: !server.personal },
    license,
    homepage: server.homepage ?? repo,
    repo,
    popularity: {},
    updatedAt: null,
    runtime: recipe.runtime,
    inputs: server.inputs ?? [],
    install: { via: 'mcp-add-json', name, mcpJson: recordOf(server) },
    pins: pinsOf(recipe),
    safety: { toolCount: null, toolsHash: '', notes: noteOf(server) },
    ...(refused && { availability: 'source-only' }),
  }
})
