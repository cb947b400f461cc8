/*
 * Tries `tlsProbe` on a local TLS server, on the image service of the tests and on a server that
 * never answers. Success means an encrypted connection and no more: key and generation stay
 * unverified. Certificates and timers belong to the whole process, so a test that changes them
 * must leave them as they were.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { type AddressInfo, createServer, type Server } from 'node:net';
import { test } from 'node:test';
import { createServer as createTlsServer, getCACertificates, setDefaultCACertificates } from 'node:tls';
import { ARK } from '../../contract/service-addresses.ts';
import { openImageService } from '../../tests/setup/image-service.ts';
import { CERTIFICATE_FILE } from '../../tests/setup/local-hosts.ts';
import { tlsProbe } from './try-connection.ts';

/**
 * Port 0 lets the system pick a free one. The address says https even for a server that speaks
 * plain TCP, as the silent one does.
 */
async function listen(server: Server): Promise<string> {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return `https://127.0.0.1:${(server.address() as AddressInfo).port}/api/v3`;
}

test('a service is reachable only with a certificate that is trusted', async t => {
  const certificate = readFileSync(CERTIFICATE_FILE, 'utf8');
  const service = createTlsServer({ key: certificate, cert: certificate }).on('tlsClientError', () => {});
  t.after(() => service.close());
  const address = await listen(service);
  await assert.rejects(tlsProbe(address), /HTTPS连接失败，请检查域名、网络或证书/);

  const trusted = getCACertificates();
  // Registered before the change, so later tests don't trust this certificate.
  t.after(() => setDefaultCACertificates(trusted));
  setDefaultCACertificates([...trusted, certificate]);
  const { reachable, authentication_verified, generation_verified } = await tlsProbe(address);
  assert.deepEqual([reachable, authentication_verified, generation_verified], [true, false, false]);
});

test('the connection takes the same way as the images, through a proxy if there is one, and sends nothing', async t => {
  const service = await openImageService();
  t.after(() => service.close());
  assert.equal((await tlsProbe(ARK.address)).reachable, true);
  await assert.rejects(tlsProbe('https://unknown.example'), /HTTPS连接失败/);
  assert.deepEqual(Object.values(service.requests).flat(), []);
});

test('a service that takes the connection and stays silent is given up after a while', async t => {
  const silent = createServer();
  t.after(() => silent.close());
  const address = await listen(silent);
  // Has to come before the probe, whose time limit would otherwise run on the real clock.
  t.mock.timers.enable();
  const connected = once(silent, 'connection');
  const refused = assert.rejects(tlsProbe(address), /没有连上图片服务/);
  await connected;
  // As long as the limit in `tlsProbe`; a longer limit there needs a longer tick here.
  t.mock.timers.tick(15_000);
  await refused;
});
