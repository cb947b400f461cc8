import { basename, join, relative, sep } from 'node:path';
import { type AssetCategory, MATERIAL_FOLDERS } from '../../contract/listings/drafts.ts';
import { refuse } from '../refusal.ts';
import { namesOf } from './files-left-out.ts';
import type { FolderContent } from './folder-contents.ts';

export interface FoundFolder {
  folder: string;
  /** Its name after those of the folders around it, from the product folder on. That has none itself. */
  names: string[];
  category: AssetCategory;
  /** The paths of the images directly in it. */
  images: string[];
}

/** The words in the names of sellers' other folders. */
const CATEGORY_NAMES: [AssetCategory, RegExp][] = [
  ['qualification', /资质|证书|证明|检测|质检|授权|执照/],
  ['sku', /sku|规格|颜色|款式|尺码/i],
  ['main', /主图|首图|白底|轮播|方图|产品图|商品图|宝贝图/],
  ['detail', /详情|细节/],
];

/**
 * Takes the folders with usual names, and the images directly in the product folder as main images, unless another folder
 * has these. The others then wait for the seller, who has sorted the images. Without any usual name, it takes all folders.
 */
export function sortFolders(
  chosen: string,
  found: FolderContent[],
): { taken: FoundFolder[]; waiting: FoundFolder[] } {
  const filled = found.filter(({ images }) => images.length > 0);
  const product = productFolder(chosen, filled);
  const folders = filled.map(({ folder, images }) => {
    const names = namesBelow(product, folder);
    return { folder, names, images, category: categoryOf(names) };
  });
  const usual = folders.filter(({ names }) => names.length === 1 && names.some(usualCategory));
  const isLoose = ({ names }: FoundFolder) => names.length === 0;
  if (usual.length === 0) {
    requireOneProduct(folders);
    const taken = withMainImages(folders).flatMap(folder => (isLoose(folder) ? byNames(folder) : folder));
    return { taken, waiting: [] };
  }
  const hasMain = usual.some(({ category }) => category === 'main');
  const loose = hasMain ? [] : folders.filter(isLoose);
  const taken = [...loose, ...usual];
  return {
    taken: [...loose.flatMap(byNames), ...usual],
    waiting: folders.filter(folder => !taken.includes(folder)),
  };
}

/** When no folder has a name for main images, they are in those whose names say nothing. */
function withMainImages(folders: FoundFolder[]): FoundFolder[] {
  if (folders.some(({ category }) => category === 'main')) return folders;
  return folders.map(folder => {
    const isTelling = folder.names.some(name => usualCategory(name) ?? likelyCategory(name));
    return isTelling ? folder : { ...folder, category: 'main' };
  });
}

/** Where all images lie in one folder, their own names say which come first, and which show details or certificates. */
function byNames(folder: FoundFolder): FoundFolder[] {
  const isOther = (path: string) => Number(likelyCategory(basename(path)) !== 'main');
  const kinds = Map.groupBy(
    folder.images.toSorted((a, b) => isOther(a) - isOther(b)),
    path => {
      const category = likelyCategory(basename(path));
      return category === 'detail' || category === 'qualification' ? category : folder.category;
    },
  );
  return kinds.has(folder.category)
    ? [...kinds].map(([category, images]) => ({ ...folder, category, images }))
    : [folder];
}

/** Unpacking a file often puts the product folder into another one. */
function productFolder(chosen: string, filled: FolderContent[]): string {
  const [only = '', ...others] = new Set(filled.map(({ folder }) => namesBelow(chosen, folder)[0] ?? ''));
  if (!only || others.length > 0 || usualCategory(only) || likelyCategory(only)) return chosen;
  return productFolder(join(chosen, only), filled);
}

/** Refuses a folder with several products, such as one that was chosen one level too high. */
function requireOneProduct(folders: FoundFolder[]): void {
  const sorted = folders.filter(({ names }) => usualCategory(names.at(-1) ?? ''));
  const products = new Set(sorted.map(({ names }) => names[0] ?? ''));
  if (products.size < 2) return;
  const found = namesOf([...products], '文件夹');
  throw refuse(`${found}里各有一套图片，请只选择其中一个文件夹`, 'several_products');
}

/** By the names of a folder and of those around it in the product folder, whose own images are main images. */
function categoryOf(names: string[]): AssetCategory {
  if (names.length === 0) return 'main';
  const inner = names.toReversed();
  const usual = inner.map(usualCategory).find(Boolean);
  return usual ?? inner.map(likelyCategory).find(Boolean) ?? 'detail';
}

function namesBelow(folder: string, path: string): string[] {
  return relative(folder, path).split(sep).filter(Boolean);
}

/** Sellers also write 主图片, 详情 or 01 主图. */
function usualCategory(name: string): AssetCategory | undefined {
  const word = shortened(name.replace(/^[\d\s.、_-]+/, ''));
  return Object.entries(MATERIAL_FOLDERS).find(([usual]) => shortened(usual) === word)?.[1];
}

function shortened(name: string): string {
  return name
    .trim()
    .toUpperCase()
    .replace(/图?片?$/, '');
}

function likelyCategory(name: string): AssetCategory | undefined {
  return CATEGORY_NAMES.find(([, names]) => names.test(name))?.[0];
}
