import { expect, test } from 'vitest'
import { localAddresses } from './local-addresses.ts'

test.each([
  ["fetch('http://localhost:3000/order', { method: 'POST' })", 'http://localhost:3000'],
  ["const API = import.meta.env.VITE_API_URL || 'http://localhost:5000'", 'http://localhost:5000'],
  ["const API = import.meta.env.VITE_API_URL ?? 'http://localhost:5000'", 'http://localhost:5000'],
  ['<!-- order --><form action="http://127.0.0.1:8000/order">', 'http://127.0.0.1:8000'],
  [
    '<input accept="image/*"><form action="http://localhost:3000/photo"></form><style>/* form */</style>',
    'http://localhost:3000',
  ],
  ["const name = user?.name\nconst socket = new WebSocket('ws://localhost:8080')", 'ws://localhost:8080'],
  ['axios.get(`http://localhost:3000/items/$' + '{id}`)', 'http://localhost:3000'],
  ["const open = busy ? 1 : 2\nlocation.href = 'http://localhost:3000/login'", 'http://localhost:3000'],
])("a page that asks its developer's own computer is found out: %s", (text, address) => {
  expect(localAddresses(text)).toEqual([address])
})

test.each([
  "const API = import.meta.env.DEV ? 'http://localhost:3000' : 'https://api.shop.example'",
  "const API = isLive\n  ? 'https://api.shop.example'\n  : 'http://localhost:3000'",
  "let api = '/api'\nif (location.hostname === 'localhost') api = 'http://localhost:3000'",
  "const api = location.host.includes('127') ? { url: 'http://localhost:3000' } : {}",
  "const API = { development: { wait: 9, api: 'http://localhost:3000' }, production: { api: '/api' } }[MODE]",
  "const hosts = { local: 'http://localhost:3000', live: 'https://api.shop.example' }",
  '{% if debug %}<script src="http://localhost:5173/@vite/client"></script>{% endif %}',
  "// const API = 'http://localhost:3000'\nconst API = 'https://api.shop.example' // 'http://localhost:3000'",
  "<!-- <script src='http://localhost:35729/livereload.js'></script> -->",
  "console.log('Открыто: http://localhost:3000')",
  "const base = globalThis.href || 'http://localhost'",
  '<p>Откройте <a href="http://localhost:3000/">http://localhost:3000</a></p>',
  '<input placeholder="http://localhost:11434">',
  "app.use(cors({ origin: 'http://localhost:5173' }))\napp.listen(3000)",
  `${'a=1;'.repeat(300)}b="http://localhost:9999"`,
])('one that only names it, or knows where it runs, is not: %s', (text) => {
  expect(localAddresses(text)).toEqual([])
})
