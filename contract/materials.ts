/** The images of a listing. */
export interface ProductMaterials {
  product_code: string;
  name: string;
  main_count: number;
  detail_count: number;
  sku_count: number;
  qualification_count: number;
  total: number;
  /** The record ids of the stores that have finished photos of it. The seller's own program may not tell. */
  finished_stores?: string[];
}

export interface MaterialsList {
  items: readonly ProductMaterials[];
  /** Where finished photos lie. */
  description: string;
}

export interface MaterialOptions {
  /**
   * In pixels. Photos get this size, with white sides where their shape is another one. Detail images only fit into its width.
   * None is enlarged: a photo that is too small only gets the shape.
   */
  width: number;
  height: number;
  /** Of the JPEGs, in percent. */
  quality: number;
  /** Empty for none. */
  watermark: string;
}

export interface MaterialsImport {
  product_codes: string[];
  store_record_id: string;
  options: MaterialOptions;
}

export interface ImportedMaterials {
  /** Of products. */
  count: number;
  /** With what is wrong, and what the seller can do. */
  refused: { product_code: string; reason: string }[];
  /** How many photos were too small. The seller's own program may not tell. */
  small_photos?: number;
}

/** Below this path, each product has a folder with its finished photos for each store. */
export const FINISHED_PHOTOS = 'runtime/materials';
/** The same for the seller. */
export const PHOTOS_PLACE = FINISHED_PHOTOS.replaceAll('/', ' / ');
