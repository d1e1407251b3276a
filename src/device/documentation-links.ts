/*
 * Builds the links into the documentation from one base address, so that a move of the site
 * changes one constant.
 */
import { DOCUMENTATION_SITE_URL } from "./built-in-services";

export const DOCUMENTATION_LINKS = {
  home: `${DOCUMENTATION_SITE_URL}/`,
  install: `${DOCUMENTATION_SITE_URL}/install`,
  quickstart: `${DOCUMENTATION_SITE_URL}/quickstart`,
  brambleport: `${DOCUMENTATION_SITE_URL}/brambleport/`,
  grasp: `${DOCUMENTATION_SITE_URL}/reference/grasp`,
  selfHostGrasp: `${DOCUMENTATION_SITE_URL}/self-host/tavrel-grasp`,
} as const;
