// Loaded into every Node that runs under Wine. The newest that starts there is of version 22.
import { existsSync } from 'node:fs';
import { createRequire, registerHooks } from 'node:module';
import { Socket } from 'node:net';
import { fileURLToPath } from 'node:url';

const root = new URL('../../', import.meta.url);
const require = createRequire(import.meta.url);

/** Wine refuses the options that go with it, and then the whole connection. */
Socket.prototype.setKeepAlive = function setKeepAlive() {
  return this;
};

const folders = new Map();

/** Where a package of this project lies. */
function folderOf(name) {
  if (!folders.has(name)) {
    const places = ['packages/', 'apps/', ''].map((parent) => new URL(`${parent}${name}/`, root));
    folders.set(
      name,
      places.find((place) => existsSync(fileURLToPath(place))),
    );
  }
  return folders.get(name);
}

registerHooks({
  /** Wine shows a link as the folder it leads to, and Node runs no TypeScript of what looks like an installed package. */
  resolve(specifier, context, next) {
    const found = next(specifier, context);
    const [, name, file] = /\/node_modules\/@marwinto\/([^/]+)\/(.+)/.exec(found.url) ?? [];
    return name ? { ...found, url: new URL(file, folderOf(name)).href } : found;
  },
  /** Node 22 doesn't know `using` yet. */
  load(url, context, next) {
    const loaded = next(url, context);
    if (url.includes('/node_modules/') || !/^\s*using /m.test(String(loaded.source))) return loaded;
    const { transformSync } = require('rolldown/utils');
    const { code } = transformSync(fileURLToPath(url), String(loaded.source), { target: 'node22' });
    return { ...loaded, format: 'module', source: code };
  },
});
