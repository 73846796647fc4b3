// Whoever has the key or the recovery phrase of a crypto wallet takes all that it holds, and nobody can call them back. The hash of a
// transaction has the same form as a key, and a sentence that of a phrase: only what stands before them tells.

/** Those that Hardhat, Anvil and Ganache give everybody for trials, then those of zkSync and of manuals, and made-up ones. */
const TRIAL_KEY = [
  'ac0974be|59c6995e|5de4111a|7c852118|47e179ec|8b3a350c|92db14e4|4bbbf85c|dbda1821|2a871d07',
  'f214f2b2|701b615b|a267530f|47c99abe|c526ee95|8166f546|ea6c44ac|689af8ef|de9be858|df57089f',
  '4f3edf98|6cbed15c|6370fd03|646f1ce2|add53f9a|395df67f|e485d098|a453611d|829e924f|b0057716',
  '7726827c|4c0883a6|348ce564|b25c7db3|8da4ef21',
  String.raw`\w{0,80}(?:12345|a1b2c3|abcdef|deadbeef|(?<part>\w{1,4}?)\k<part>{5})`,
].join('|')

const NAME_OF_KEY = 'private_?key'
const TYPE = String.raw`(?:: ?[^\s=]{1,20})?`
const BEFORE_KEY = [
  String.raw`\b(?:Wallet|privateKeyToAccount|Account\.from_key|HexToECDSA|PrivateKey\(bytes\.fromhex)\(\s{0,20}`,
  String.raw`\bfrom(?:SecretKey\(\w{1,9}\.decode|_base58_string)\(\s{0,20}`,
  '--private-key[ =]',
  // Also where it stands in for a variable that isn't set.
  String.raw`${NAME_OF_KEY}(?:["'],|["']?\)?${TYPE} ?(?::?=|:|\|\||\?\?))\s{0,20}`,
  // A network of Hardhat's: elsewhere accounts are addresses.
  String.raw`\burl:[^]{0,300}\baccounts: ?\[[^\]]{0,999}`,
].join('|')
/** In hex, or in base58 as Solana's wallets give it out. */
const KEY = String.raw`(?=(?:0x)?[a-f\d]{64}\b|[1-9a-z]{87,88}\b)(?!(?:0x)?(?:${TRIAL_KEY}))(?<=(?:${BEFORE_KEY})["'\x60]?)\w+`

const WORD = '[a-z]{3,8}'
/** In one text or as a list. */
const BETWEEN = String.raw`(?: |["'],\s{0,9}["'])`
/** They are in no phrase, but in sentences and in lists of an assembler. */
const OTHER_WORDS = 'and|for|the|with|your|from|these|words|are|not|mov|sub|xor'
/** Those of Hardhat, Ganache, Truffle and manuals. */
const TRIAL_PHRASE = [
  `(?:[a-z]{1,8}${BETWEEN}){0,21}(?:(?<word>${WORD}) \\k<word> \\k<word>|${OTHER_WORDS})\\b`,
  'myth like bonus|candy maple cake|legal winner thank|letter advice cage|announce room limb',
].join('|')
const BEFORE_PHRASE = [
  String.raw`(?:mnemonic|(?:seed|recovery)[_ -]?phrase|fromPhrase)\w{0,20}`,
  String.raw`["']?${TYPE} ?[:=(]\s{0,20}(?:\[\s{0,9})?["'\x60]?`,
].join('')
/** Of 12 words or 24. A list that goes on is one of all words. */
const PHRASE = [
  `(?<=${BEFORE_PHRASE})(?!${TRIAL_PHRASE})(?:${WORD}${BETWEEN}){11}(?:(?:${WORD}${BETWEEN}){12})?${WORD}`,
  String.raw`(?=["'\x60](?!,\s{0,9}["']${WORD}["'])|[\r\n]|$)`,
].join('')

const COMMA = String.raw`\s{0,9},\s{0,9}`
/** Solana's key as its programs keep it, also in a file of its own. Tables have smaller numbers; one key is that of manuals. */
const NUMBERS = [
  String.raw`(?<=(?:^\s{0,9}|(?:secret_?key|${NAME_OF_KEY}|keypair(?:\.|::)from_bytes)[^[\];]{1,40})\[\s{0,9})`,
  String.raw`(?!174, ?47, ?154)(?=(?:(?:\d?\d${COMMA}){0,20}[12]\d\d${COMMA}){16})`,
  String.raw`(?:[12]?\d?\d${COMMA}){63}[12]?\d?\d(?=\s{0,9}\])`,
].join('')

export const WALLET_KEY = {
  id: 'wallet-key',
  title: 'ключ кошелька',
  re: new RegExp(String.raw`\b(?:${KEY}|${PHRASE}|${NUMBERS})`, 'gi'),
}
