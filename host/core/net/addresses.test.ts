/*
 * Runs each address check over texts it must accept and texts it must refuse. The samples sit at
 * the edges of the ranges and include spellings that a plain text comparison would miss.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isLocalhostName, isLoopbackAddress, isLoopbackHost, isPublicIp } from './addresses.ts'

test('addresses and names fall into their classes', () => {
  const cases: [check: (text: string) => boolean, yes: string[], no: string[]][] = [
    [
      isPublicIp,
      ['8.8.8.8', '100.63.255.255', '172.32.0.1', '2001:4860:4860::8888', '::ffff:8.8.8.8'],
      [
        '0.1.2.3',
        '10.1.1.1',
        '100.64.0.1',
        '127.0.0.1',
        '169.254.1.1',
        '172.31.255.255',
        '192.168.0.1',
        '224.0.0.1',
        '255.255.255.255',
        '::',
        '::1',
        'fc00::1',
        'fe80::1',
        'fe80::1%eth0',
        'fec0::1',
        'ff02::1',
        '::ffff:10.0.0.1',
        '::ffff:7f00:1',
        'example.com',
        '',
        '8.8.8',
        '[2001:4860:4860::8888]',
      ],
    ],
    [
      isLocalhostName,
      ['localhost', 'LOCALHOST.', 'a.b.localhost'],
      ['localhost..', 'notlocalhost', '127.0.0.1'],
    ],
    [isLoopbackAddress, ['127.10.0.3', '[::1]', '::1'], ['localhost', '[::2]', '128.0.0.1', '']],
    [isLoopbackHost, ['Localhost.', 'app.localhost', '127.0.0.1', '[::1]'], ['example.com', '10.0.0.1']],
  ]
  for (const [check, yes, no] of cases) {
    for (const text of yes) assert.equal(check(text), true, `${check.name} ${text}`)
    for (const text of no) assert.equal(check(text), false, `${check.name} ${text}`)
  }
})
