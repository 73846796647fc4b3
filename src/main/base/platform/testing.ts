export { testKeychain } from './test-keychain.ts'
