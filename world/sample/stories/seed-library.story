a1 160 ines main: Start the catalogue with what is in the drawer
a2 151 elif main: Add the beans from the allotments
a3 133 ines main: Tell how to borrow
a4 97 hiro main: Draw the calendar
a5 60 elif main: Count again after the spring swap
a6 26 ines main: Mark what needs growing out this year
  Seeds older than their keeping time go to whoever offers a bed first.
b1 7 jonas squash<a6: Add Jonas's squashes

=== README.md a1
# The seed library

A drawer in the town library, and this list of what is in it.

a3| **Borrow:** take a packet, write it down, grow it.
a3| **Return:** keep seed from your best plants and bring back two packets.
a3| 
a4| ![When to sow what](calendar.svg)
a4| 
a6| Rows marked *grow out* are about to lose their strength. If you have room for one, open
a6| an issue and the packet is yours.

=== catalogue.csv a1
-a6| name,kind,packets,year
a6| name,kind,packets,year,note
-a6| Crimson Flowered,broad bean,6,2021
a6| Crimson Flowered,broad bean,6,2021,grow out
-a5| Telephone,pea,12,2023
a5-a6| Telephone,pea,7,2023
a6| Telephone,pea,7,2023,
a2-a5| Cherokee Trail of Tears,climbing bean,4,2022
a5-a6| Cherokee Trail of Tears,climbing bean,9,2024
a6| Cherokee Trail of Tears,climbing bean,9,2024,
a2-a6| Lazy Housewife,climbing bean,3,2022
a6| Lazy Housewife,climbing bean,3,2022,
-a6| Green in Snow,mustard,15,2023
a6| Green in Snow,mustard,15,2023,
b1| Crown Prince,squash,5,2024,
b1| Uchiki Kuri,squash,8,2024,easy

=== calendar.svg a4
<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 560 170" font-family="sans-serif" font-size="13">
  <rect width="560" height="170" rx="8" fill="#fbf7ef"/>
  <g fill="#6b5a3a">
    <text x="130" y="24">Feb</text><text x="200" y="24">Mar</text><text x="270" y="24">Apr</text>
    <text x="340" y="24">May</text><text x="410" y="24">Jun</text><text x="480" y="24">Jul</text>
    <text x="16" y="57">broad bean</text><text x="16" y="92">pea</text><text x="16" y="127">climbing bean</text>
  </g>
  <rect x="130" y="44" width="130" height="18" rx="4" fill="#8b2874"/>
  <rect x="190" y="79" width="190" height="18" rx="4" fill="#1a7a3d"/>
  <rect x="340" y="114" width="110" height="18" rx="4" fill="#c07a1a"/>
</svg>
